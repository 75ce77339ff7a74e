import { useState } from 'react';
import { serverNow } from '../../chats/server-clock';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { FROM_OTHER_DEVICE } from '../../messaging/receiving/unopened';
import { requestMessageRecovery } from '../../messaging/recovery/ask';
import { getMessageRecoveryState } from '../../messaging/recovery/requests';
import { omemoManager } from '../../omemo/manager';
import { type RepairPhase, useRepairPhase } from '../../omemo/repair-phases';
import { errorText } from '../../platform/failure';
import { Icon } from '../../visuals/icons';
import { useListState } from '../parts/list-state';
import './RepairBlock.css';

/** Whoever is there answers within seconds. */
const ANSWER_MS = 60 * 60_000;
const ASKED = 'Запросили защищённую копию. Ждём устройство отправителя.';
const NOT_ASKED = 'Не удалось запросить копию. Проверьте устройства в параметрах шифрования.';

/** What is being done about a message that did not open, and what the user can do. */
export function RepairBlock({ message }: { message: ChatMessage }) {
  const { id } = message;
  const from = bareJid(message.from);
  const phase = useRepairPhase(from);
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState('');

  async function repair(): Promise<void> {
    setBusy(true);
    setOutcome('');
    try {
      await omemoManager.repairPeer(from);
      setOutcome((await requestMessageRecovery(from, id)) ? ASKED : NOT_ASKED);
    } catch (error) {
      setOutcome(errorText(error));
    }
    setBusy(false);
  }

  const note = isBusy ? null : noteOf(getMessageRecoveryState(message), phase);
  const isUnanswered = serverNow() - message.ts > ANSWER_MS;
  const advice = isUnanswered && !message.body.includes(FROM_OTHER_DEVICE) ? FROM_OTHER_DEVICE : '';
  if (note) return <p className="msg-repair-note">{`${note} ${advice}`.trim()}</p>;
  return (
    <div className="msg-repair">
      <button type="button" disabled={isBusy} onClick={repair}>
        <Icon name="wrench" size={16} />
        {isBusy ? 'Чиним…' : 'Наладить шифрование'}
      </button>
      <button
        type="button"
        onClick={() => useListState.setState({ traceId: `omemo:${message.originId ?? id}` })}
      >
        Посмотреть процесс
      </button>
      {(outcome || advice) && <p role="status">{outcome || advice}</p>}
    </div>
  );
}

/** null when the user has to help. */
function noteOf(
  state: ReturnType<typeof getMessageRecoveryState>,
  phase: RepairPhase,
): string | null {
  if (state === 'waiting') return 'Запрос сохранён. Ждём ответ устройства отправителя.';
  if (phase === 'busy') return 'Налаживаем шифрование…';
  if (phase === 'waiting') {
    return 'Ожидаем подключения или повторной попытки. Ничего нажимать не нужно.';
  }
  if (phase === 'failed' || state !== 'idle') return null;
  return 'Сообщение ещё не восстановлено. Повторим запрос автоматически.';
}
