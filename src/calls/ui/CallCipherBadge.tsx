import { useEffect, useState } from 'react';
import { IconButton } from '../../kit/IconButton';
import { callController } from '../controller';
import './CallCipherBadge.css';
import { callVerificationCode } from './verification-code';

const EXPLANATION =
  'Звук и видео шифрует DTLS, без OMEMO: прочтите друг другу код – у обоих он должен совпасть.';

/** A browser may know the other side's certificate only a moment after the two hear each other. */
const LOOK_MS = 500;

const WORDS = { dtls: 'DTLS', trusted: 'доверие', verified: 'сверен' };

/** How the two can make sure that nobody listens in. */
export function CallCipherBadge({ state }: { state: keyof typeof WORDS }) {
  const code = useVerificationCode();
  const [isExplained, setExplained] = useState(false);
  const word = WORDS[state];
  return (
    <div className="call-cipher" data-state={state}>
      <span
        role="img"
        aria-label={`Шифр звонка: ${word}${code && `, код сверки ${code}`}`}
        title={`Шифр ${word}${code && ` · код ${code}`}`}
      >
        <CipherMark hasOrbit={state !== 'dtls'} />
        {word} {code && <b>{code}</b>}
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

/** A planet; whoever is trusted has an orbit, and whoever was compared a whole one. */
function CipherMark({ hasOrbit }: { hasOrbit: boolean }) {
  return (
    <svg viewBox="0 0 24 24" width="18" height="18" aria-hidden>
      <circle cx="12" cy="12" r="5" />
      {hasOrbit && <ellipse cx="12" cy="12" rx="10.5" ry="3.6" transform="rotate(-24 12 12)" />}
    </svg>
  );
}

function useVerificationCode(): string {
  const [code, setCode] = useState('');
  useEffect(() => {
    let isShown = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    async function look(): Promise<void> {
      const prints = await callController.dtlsFingerprints();
      const text = prints && (await callVerificationCode(prints.local, prints.remote));
      if (!isShown) return;
      if (text) setCode(text);
      else timer = setTimeout(look, LOOK_MS);
    }
    void look();
    return () => {
      isShown = false;
      clearTimeout(timer);
    };
  }, []);
  return code;
}
