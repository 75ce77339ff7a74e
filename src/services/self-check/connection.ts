/*
 * Words what the app knows at this moment about its connection, encryption and groups as
 * self-check results. The checks only read stores and managers, so each result is true for the
 * time of the call and has to be asked for again later. Something changes only when the user
 * presses a result's button. Where the group and resumption checks can't judge yet, they answer
 * 'skip', so that a start in progress doesn't look like a fault.
 */
import { isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { isInRoom } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { ConnState, Contact } from '../../chats/types';
import { showError, showToast } from '../../kit/toast';
import { reenterRoom } from '../../messaging/rooms/autojoin';
import { type Absence, absenceFrom } from '../../messaging/rooms/standing';
import { postponeBackupGate, useBackupGate } from '../../omemo/backup-gate';
import { omemoManager } from '../../omemo/manager';
import { getSessionResumeStats } from '../../session/resume-stats';
import { isMissingWayIn } from '../../session/server-parts';
import { useAppStatus } from '../../session/status/store';
import { isAuthErrorText } from '../../session/status/view';
import type { SelfCheckItem } from './report';

const CONN_TEXTS: Record<ConnState, string> = {
  idle: 'ещё не подключались',
  connecting: 'подключаемся',
  online: 'на связи',
  error: 'ошибка',
  reconnecting: 'переподключаемся',
};

/** Nobody expects news from such a chat. */
const LEFT_FOR_GOOD: readonly (Absence | null)[] = ['removed', 'banned', 'deleted'];

export function checkServerLink(): SelfCheckItem[] {
  return [checkConnection(), checkResumption()];
}

/**
 * Looks for the most telling reason why encryption isn't ready: first a question about the keys
 * that waits for the user, then a problem the app has noted, and only then the general advice to
 * wait or restart.
 */
export function checkEncryption(): SelfCheckItem {
  const name = 'Шифрование';
  if (omemoManager.isReady()) {
    return { name, level: 'ok', detail: `готово, устройство ${omemoManager.getDeviceId() ?? '?'}` };
  }
  const level = 'warn';
  const detail = 'не готово';
  if (useBackupGate.getState().gate) {
    const advice = 'Приложение ждёт ответа, откуда взять ключи: нажмите «Что делать».';
    const button = { name: 'Что делать', press: () => postponeBackupGate(false) };
    return { name, level, detail, advice, button };
  }
  const advice =
    useAppStatus.getState().keysProblem ??
    'Обычно поднимается через пару секунд после входа. Если нет – перезапустите приложение.';
  return { name, level, detail, advice };
}

export function checkGroups(): SelfCheckItem {
  const name = 'Группы';
  const { conn, contacts } = useSession.getState();
  // Cabins aren't counted, nor are groups that the user was removed or banned from or that were
  // deleted. Being in the room outweighs such a record, so a group that took the user back counts
  // again.
  const groups = contacts.filter(
    (contact) =>
      isRoom(contact) &&
      !isCabinJid(contact.jid) &&
      (isInRoom(contact.jid) || !LEFT_FOR_GOOD.includes(absenceFrom(contact.jid))),
  );
  if (groups.length === 0) return { name, level: 'skip', detail: 'групп нет' };
  // Comes after the question whether there are groups at all, so an account without any hears that
  // even when offline.
  if (conn !== 'online') return { name, level: 'skip', detail: 'войдём, когда будет связь' };
  const outside = groups.filter(({ jid }) => !isInRoom(jid));
  const detail = `в группах ${groups.length - outside.length} из ${groups.length}`;
  if (outside.length === 0) return { name, level: 'ok', detail };
  // Outside with a known reason means refused; outside without one means that the entry is still
  // under way. With five groups, three entered, one banned for now by no record and one refused,
  // the detail says 3 из 5 and only the refused one is named.
  const refused = outside.filter(({ jid }) => absenceFrom(jid) !== null);
  if (refused.length === 0) return { name, level: 'skip', detail: `${detail}, ещё входим` };
  return {
    name,
    level: 'warn',
    detail,
    chats: refused.map((group) => group.name),
    advice:
      'В части групп мы не находимся – оттуда сообщения приходить не будут. Войдите снова или откройте такую группу: над строкой ввода сказано, почему вы не в ней.',
    button: { name: 'Войти снова', press: () => reenter(refused) },
  };
}

/**
 * Works on the groups that were refused at the time of the check. How it went is read from the
 * absences afterwards, because a finished attempt alone doesn't tell whether the room let the user
 * in. One failed attempt shows its error at once and no summary, while the others run on.
 */
async function reenter(groups: readonly Contact[]): Promise<void> {
  try {
    await Promise.all(groups.map(({ jid }) => reenterRoom(jid)));
    const outside = groups.filter(({ jid }) => absenceFrom(jid) !== null);
    showToast(outside.length > 0 ? 'Пустили не везде. Причина – в самой группе.' : 'Вы в группах');
  } catch (error) {
    showError(error);
  }
}

function checkConnection(): SelfCheckItem {
  const name = 'Связь с сервером';
  const { conn, jid, error } = useSession.getState();
  if (conn === 'online') return { name, level: 'ok', detail: `${CONN_TEXTS.online}, ${jid}` };
  const state = `состояние: ${CONN_TEXTS[conn]}`;
  // Must come before adviceForLine, which sends the user to check the internet for errors it
  // doesn't know. This kind is reported by the state alone, without the error's text.
  if (isMissingWayIn(error)) return { name, level: 'bad', detail: state };
  const detail = error ? `${state}, ${error}` : state;
  return { name, level: 'bad', detail, advice: adviceForLine(error) };
}

function adviceForLine(error: string | null): string {
  // A refused login comes first, since a network won't cure it. navigator.onLine is sure only when
  // it is false: true may also mean a network without internet, so the last text covers both that
  // and a silent server.
  if (isAuthErrorText(error)) return 'Войдите заново с верным логином и паролем.';
  if (!navigator.onLine) return 'У этого устройства нет сети. Включите Wi-Fi или кабель.';
  return 'Проверьте интернет. Если он есть, не отвечает сам сервер: приложение подключится, как только он вернётся.';
}

/** No session is ever resumed: whoever comes back logs in anew and fetches what he has missed. */
function checkResumption(): SelfCheckItem {
  const name = 'Возобновление сессии';
  const { enabled, connects } = getSessionResumeStats();
  // Before the first connection `enabled` says nothing about the server, so it mustn't lead to a
  // warning yet.
  if (connects === 0) return { name, level: 'skip', detail: 'ещё не подключались' };
  if (!enabled) {
    return {
      name,
      level: 'warn',
      detail: 'сервер не подтверждает, что принял сообщение',
      advice: 'Написанное в миг обрыва может пропасть. Это чинится на сервере: XEP-0198.',
    };
  }
  const detail = `после обрыва входим заново и забираем пропущенное, входов с запуска: ${connects}`;
  return { name, level: 'ok', detail };
}
