import { type FormEvent, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { TextArea } from '../../kit/TextField';
import { showToast } from '../../kit/toast';
import { Fingerprint } from '../../omemo/DeviceRow';
import { errorText } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { CodeScanner } from './CodeScanner';
import { StepActions } from './StepActions';
import {
  type PreparedHistorySend,
  prepareHistorySend,
  type SentHistory,
  sendHistoryTransfer,
} from './send-history';
import './transfer.css';

type Phase =
  | { at: 'input' }
  | { at: 'confirm'; prepared: PreparedHistorySend; isScanned: boolean }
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

  async function check(code: string, isScanned: boolean) {
    setPhase({ at: 'sending', status: 'Проверяю код…' });
    try {
      setPhase({ at: 'confirm', prepared: await prepareHistorySend(code), isScanned });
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
          isScanned={phase.isScanned}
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
  onCode(text: string, isScanned: boolean): void;
  onClose(): void;
}

function CodeStep({ pasted, setPasted, onCode, onClose }: CodeStepProps) {
  const [isScanning, setScanning] = useState(false);
  const [error, setError] = useState('');

  function submit(event: FormEvent) {
    event.preventDefault();
    onCode(pasted, false);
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
      {isScanning && <CodeScanner onCode={(code) => onCode(code, true)} onFail={noteFailure} />}
      <Button icon="camera" className="transfer-camera" onClick={toggleCamera}>
        {isScanning ? 'Выключить камеру' : 'Сканировать камерой'}
      </Button>
      {error && (
        <p className="transfer-error" role="alert">
          {error}
        </p>
      )}
      <TextArea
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
  isScanned: boolean;
  onBack(): void;
  onSend(markVerified: boolean): void;
}

function ConfirmStep({ prepared, isScanned, onBack, onSend }: ConfirmStepProps) {
  const { chats, messages, deviceId, fingerprint, isVerified } = prepared;
  // Whoever holds the device in front of the camera knows whose it is. A text can come from anybody,
  // and a thief of the password has a device on the account's list as well.
  const mustCompare = !isVerified && !isScanned;
  const [isMarking, setMarking] = useState(isScanned);
  return (
    <>
      <p className={isVerified ? 'transfer-match known' : 'transfer-match'}>
        {matchText(deviceId, isVerified, isScanned)}
      </p>
      {mustCompare && <Fingerprint text={fingerprint} />}
      {!isVerified && (
        <label className="transfer-mark">
          <input
            type="checkbox"
            checked={isMarking}
            onChange={(event) => setMarking(event.target.checked)}
          />
          {mustCompare
            ? 'Отпечаток совпадает с экраном нового устройства'
            : 'Отметить новое устройство как проверенное (OMEMO)'}
        </label>
      )}
      <p>
        Будет передано чатов: {chats}, сообщений: {messages}. Архив шифруется ключом из кода –
        сервер видит только шифр.
      </p>
      <StepActions>
        <Button onClick={onBack}>Назад</Button>
        <Button
          kind="primary"
          disabled={mustCompare && !isMarking}
          onClick={() => onSend(isMarking && !isVerified)}
        >
          Передать
        </Button>
      </StepActions>
    </>
  );
}

function matchText(deviceId: number, isVerified: boolean, isScanned: boolean): string {
  if (isVerified) return `Код подписан вашим устройством (ID ${deviceId}), которое вы уже сверяли.`;
  return isScanned
    ? `Код подписан новым устройством вашего аккаунта (ID ${deviceId}). Передавайте, только если код сейчас на его экране и оно у вас в руках.`
    : `Код подписан новым устройством (ID ${deviceId}), но прислать его мог и чужой. Сверьте отпечаток: такой же должен стоять рядом с кодом на экране вашего нового устройства.`;
}

function doneText({ messages, trustRefusal }: SentHistory): string {
  const text = `Передано сообщений: ${messages}. Новое устройство получит их, пока открыт экран ожидания. Не получило – покажите код и повторите.`;
  return trustRefusal ? `${text} Проверенным оно не отмечено: ${trustRefusal}` : text;
}
