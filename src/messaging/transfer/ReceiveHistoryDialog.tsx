import encodeQR from 'qr';
import { useEffect, useMemo, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import { TextArea } from '../../kit/TextField';
import { Fingerprint } from '../../omemo/DeviceRow';
import { errorText } from '../../platform/failure';
import { createPlatform } from '../../platform/services';
import { cancelHistoryReceive, type ReceivedHistory, startHistoryReceive } from './receive-history';
import { StepActions } from './StepActions';
import './transfer.css';

const PLACES: Readonly<Record<ReceivedHistory['place'], string>> = {
  stored: 'Они уже в списке и останутся после перезапуска.',
  tab: 'Они уже в списке и останутся, пока открыта эта вкладка.',
  not_stored:
    'Они уже в списке, но на диск не поместились: освободите место и не закрывайте приложение.',
};

/** On the new device: shows its code, and then what has come. */
export function ReceiveHistoryDialog({ onClose }: { onClose: () => void }) {
  const [round, setRound] = useState(0);
  return (
    <ModalCard label="Получить историю" className="transfer" onClose={onClose}>
      <h2>Получить историю</h2>
      <Receiving key={round} onClose={onClose} onRepeat={() => setRound(round + 1)} />
    </ModalCard>
  );
}

function Receiving({ onClose, onRepeat }: { onClose: () => void; onRepeat: () => void }) {
  const { code, fingerprint, status, setStatus, error, received } = useReceiving();
  if (received) {
    const { chats, messages, place } = received;
    return (
      <>
        <p role="status">
          История получена: чатов {chats}, сообщений {messages}. {PLACES[place]}
        </p>
        <StepActions>
          <Button kind="primary" onClick={onClose}>
            Готово
          </Button>
        </StepActions>
      </>
    );
  }

  async function copy() {
    const { ok } = await createPlatform().clipboard.writeText(code);
    setStatus(
      ok ? 'Код скопирован – вставьте его на старом устройстве.' : 'Не удалось скопировать',
    );
  }

  return (
    <div className="transfer-shown">
      <div className="transfer-code" data-over={error !== ''}>
        {code ? <QrPicture text={code} /> : 'Генерирую код…'}
      </div>
      <div>
        <p>
          Это новое устройство. На старом откройте Параметры → Шифрование → «Отправить историю» и
          отсканируйте код камерой или вставьте строку вручную.
        </p>
        {code && (
          <TextArea
            className="transfer-text"
            aria-label="Код переноса"
            rows={3}
            readOnly
            value={code}
            onFocus={(event) => event.target.select()}
          />
        )}
        {fingerprint && (
          <div className="transfer-fingerprint">
            Отпечаток этого устройства
            <Fingerprint text={fingerprint} />
          </div>
        )}
        {error ? (
          <p className="transfer-error" role="alert">
            {error}
          </p>
        ) : (
          <output className="transfer-status">{status}</output>
        )}
        <StepActions>
          <Button onClick={onClose}>Отмена</Button>
          {error ? (
            <Button kind="primary" onClick={onRepeat}>
              Показать код заново
            </Button>
          ) : (
            <Button kind="primary" disabled={!code} onClick={copy}>
              Копировать код
            </Button>
          )}
        </StepActions>
      </div>
    </div>
  );
}

/** One code, and what becomes of it as long as the dialog is open. */
function useReceiving() {
  const [{ code, fingerprint }, setShown] = useState({ code: '', fingerprint: '' });
  const [status, setStatus] = useState('Ожидаю перенос со старого устройства…');
  const [error, setError] = useState('');
  const [received, setReceived] = useState<ReceivedHistory | null>(null);
  useEffect(() => {
    let isOpen = true;
    let sessionId = '';
    const callbacks = { onStatus: setStatus, onDone: setReceived, onError: setError };
    startHistoryReceive(callbacks).then(
      ({ id, payload, fingerprint }) => {
        sessionId = id;
        if (isOpen) setShown({ code: payload, fingerprint });
        else cancelHistoryReceive(id);
      },
      (failure) => setError(errorText(failure)),
    );
    return () => {
      isOpen = false;
      cancelHistoryReceive(sessionId);
    };
  }, []);
  return { code, fingerprint, status, setStatus, error, received };
}

function QrPicture({ text }: { text: string }) {
  const picture = useMemo(() => {
    // The fewer squares there are, the larger they come out, which helps a camera most.
    const svg = encodeQR(text, 'svg', { ecc: 'low', border: 1 });
    return `data:image/svg+xml,${encodeURIComponent(svg)}`;
  }, [text]);
  return <img src={picture} width={300} height={300} alt="QR переноса" />;
}
