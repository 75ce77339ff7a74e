import { type FormEvent, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { showToast } from '../../kit/toast';
import {
  type PreparedHistorySend,
  prepareHistorySend,
  type SentHistory,
  sendHistoryTransfer,
} from '../../messaging/transfer/send-history';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { CodeScanner } from './CodeScanner';
import { StepActions } from './StepActions';
import './transfer.css';

type Phase =
  | { at: 'input' }
  | { at: 'confirm'; prepared: PreparedHistorySend }
  | { at: 'sending'; status: string }
  | { at: 'done'; text: string }
  | { at: 'error'; text: string };

/** On the old device: reads the new one's code and sends it everything. */
export function SendHistoryDialog({ onClose }: { onClose: () => void }) {
  const [phase, setPhase] = useState<Phase>({ at: 'input' });
  const [pasted, setPasted] = useState('');
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  async function check(code: string) {
    setPhase({ at: 'sending', status: 'Проверяю код…' });
    try {
      setPhase({ at: 'confirm', prepared: await prepareHistorySend(code) });
    } catch (error) {
      setPhase({ at: 'error', text: errorText(error) });
    }
  }

  function send(prepared: PreparedHistorySend, markVerified: boolean) {
    // It goes on when the dialog is closed, and then its end is told at the edge of the window.
    const end = (at: 'done' | 'error', text: string) =>
      isShown.current ? setPhase({ at, text }) : showToast(text);
    setPhase({ at: 'sending', status: 'Работаю…' });
    void sendHistoryTransfer(
      prepared,
      { markVerified },
      {
        onStatus: (status) => setPhase({ at: 'sending', status }),
        onDone(sent) {
          end('done', doneText(sent));
          appLog.info('transfer', 'ui send done');
        },
        onError: (text) => end('error', text),
      },
    );
  }

  return (
    <ModalCard label="Отправить историю" className="transfer" onClose={onClose}>
      <h2>Отправить историю</h2>
      {phase.at === 'input' && (
        <CodeStep pasted={pasted} setPasted={setPasted} onCode={check} onClose={onClose} />
      )}
      {phase.at === 'confirm' && (
        <ConfirmStep
          prepared={phase.prepared}
          onBack={() => setPhase({ at: 'input' })}
          onSend={(markVerified) => send(phase.prepared, markVerified)}
        />
      )}
      {phase.at === 'sending' && <output className="transfer-status">{phase.status}</output>}
      {phase.at === 'done' && (
        <>
          <p role="status">{phase.text}</p>
          <StepActions>
            <Button kind="primary" onClick={onClose}>
              Готово
            </Button>
          </StepActions>
        </>
      )}
      {phase.at === 'error' && (
        <>
          <p className="transfer-error" role="alert">
            {phase.text}
          </p>
          <StepActions>
            <Button onClick={onClose}>Закрыть</Button>
            <Button kind="primary" onClick={() => setPhase({ at: 'input' })}>
              Попробовать снова
            </Button>
          </StepActions>
        </>
      )}
    </ModalCard>
  );
}

interface CodeStepProps {
  pasted: string;
  setPasted(text: string): void;
  onCode(text: string): void;
  onClose(): void;
}

function CodeStep({ pasted, setPasted, onCode, onClose }: CodeStepProps) {
  const [isScanning, setScanning] = useState(false);
  const [error, setError] = useState('');

  function submit(event: FormEvent) {
    event.preventDefault();
    onCode(pasted);
  }

  function toggleCamera() {
    setError('');
    setScanning(!isScanning);
  }

  function noteFailure(reason: string) {
    setScanning(false);
    setError(`Камера недоступна: ${reason}. Скопируйте код на новом устройстве и вставьте сюда.`);
  }

  return (
    <form onSubmit={submit}>
      <p>
        На новом устройстве откройте Параметры → Шифрование → «Получить историю» и покажите код
        сюда.
      </p>
      {isScanning && <CodeScanner onCode={onCode} onFail={noteFailure} />}
      <Button icon="camera" className="transfer-camera" onClick={toggleCamera}>
        {isScanning ? 'Выключить камеру' : 'Сканировать камерой'}
      </Button>
      {error && (
        <p className="transfer-error" role="alert">
          {error}
        </p>
      )}
      <textarea
        className="transfer-text"
        aria-label="Код переноса"
        placeholder="…или вставьте код сюда"
        rows={3}
        value={pasted}
        onChange={(event) => setPasted(event.target.value)}
      />
      <StepActions>
        <Button onClick={onClose}>Отмена</Button>
        <Button type="submit" kind="primary" disabled={!pasted.trim()}>
          Далее
        </Button>
      </StepActions>
    </form>
  );
}

interface ConfirmStepProps {
  prepared: PreparedHistorySend;
  onBack(): void;
  onSend(markVerified: boolean): void;
}

function ConfirmStep({ prepared, onBack, onSend }: ConfirmStepProps) {
  // The code names a device, but doesn't prove that it comes from there.
  const [isMarking, setMarking] = useState(false);
  const { chats, messages, deviceId, fpMatch } = prepared;
  return (
    <>
      <p className={`transfer-match ${fpMatch}`}>{matchText(prepared)}</p>
      <p>
        Будет передано чатов: {chats}, сообщений: {messages}. Архив шифруется ключом из кода –
        сервер видит только шифр.
      </p>
      {deviceId !== undefined && (
        <label className="transfer-mark">
          <input
            type="checkbox"
            checked={isMarking}
            onChange={(event) => setMarking(event.target.checked)}
          />
          Отметить новое устройство как проверенное (OMEMO)
        </label>
      )}
      <StepActions>
        <Button onClick={onBack}>Назад</Button>
        <Button kind="primary" onClick={() => onSend(isMarking && deviceId !== undefined)}>
          Передать
        </Button>
      </StepActions>
    </>
  );
}

function matchText({ fpMatch, deviceId }: PreparedHistorySend): string {
  switch (fpMatch) {
    case 'ok':
      return `Отпечаток совпал со списком устройств на сервере (ID ${deviceId}). Но он известен и другим: передавайте, только если код сейчас на экране вашего нового устройства.`;
    case 'not-found':
      return 'Внимание: отпечаток из кода НЕ найден в списке устройств на сервере. Убедитесь, что код показан именно вашим устройством.';
    case 'no-fp':
      return 'В коде нет отпечатка OMEMO (на новом устройстве шифрование выключено?) – проверить устройство по серверу не удалось.';
    case 'omemo-off':
      return 'OMEMO на этом устройстве не готова – проверка отпечатка пропущена.';
  }
}

function doneText({ messages, trustRefusal }: SentHistory): string {
  const text = `Передано сообщений: ${messages}. Новое устройство получит их, пока открыт экран ожидания. Не получило – покажите код и повторите.`;
  return trustRefusal ? `${text} Проверенным оно не отмечено: ${trustRefusal}` : text;
}
