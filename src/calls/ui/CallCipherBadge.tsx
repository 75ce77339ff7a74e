import { useEffect, useState } from 'react';
import { IconButton } from '../../kit/IconButton';
import { callController } from '../controller';
import './CallCipherBadge.css';
import { callVerificationCode } from './verification-code';

const EXPLANATION =
  'Звук и видео шифрует DTLS, без OMEMO: прочтите друг другу код – у обоих он должен совпасть.';

/** How the two can make sure that nobody listens in. */
export function CallCipherBadge() {
  const code = useVerificationCode();
  const [isExplained, setExplained] = useState(false);
  return (
    <div className="call-cipher">
      <span
        role="img"
        aria-label={code ? `Шифр звонка: DTLS, код сверки ${code}` : 'Шифр звонка: DTLS'}
        title={code ? `Шифр DTLS · код ${code}` : 'Шифр DTLS'}
      >
        DTLS {code && <b>{code}</b>}
      </span>
      <IconButton
        size="small"
        title="Что значит шифр звонка"
        aria-expanded={isExplained}
        onClick={() => setExplained(!isExplained)}
      >
        ?
      </IconButton>
      {isExplained && <p role="note">{EXPLANATION}</p>}
    </div>
  );
}

function useVerificationCode(): string {
  const [code, setCode] = useState('');
  useEffect(() => {
    const prints = callController.dtlsFingerprints();
    let isShown = true;
    if (prints) {
      void callVerificationCode(prints.local, prints.remote).then((text) => {
        if (isShown) setCode(text);
      });
    }
    return () => {
      isShown = false;
    };
  }, []);
  return code;
}
