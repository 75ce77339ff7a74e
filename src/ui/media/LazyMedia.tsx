import { type ReactNode, useRef, useState } from 'react';
import { mediaJournalId } from '../../messaging/files/decrypt-media';
import { useListState } from '../messages/list-state';
import { useDecryptedMedia } from './useDecryptedMedia';
import { useIsNear } from './useIsNear';
import './LazyMedia.css';

interface LazyMediaProps {
  url: string;
  mime?: string;
  className: string;
  /** What to say of a file that is gone for good, instead of the usual words. */
  gone?: ReactNode;
  children: (src: string) => ReactNode;
}

/** The place of a file in the conversation. The file is fetched when the reader comes near. */
export function LazyMedia({ url, mime, className, gone, children }: LazyMediaProps) {
  const boxRef = useRef<HTMLDivElement>(null);
  const isNear = useIsNear(boxRef);
  // What plays goes on playing when the reader turns to something else.
  const [hasPlayed, setPlayed] = useState(false);
  const { state, retry } = useDecryptedMedia(url, mime, isNear || hasPlayed);
  const trace = (
    <button type="button" onClick={() => useListState.setState({ traceId: mediaJournalId(url) })}>
      Посмотреть процесс
    </button>
  );
  return (
    <div
      ref={boxRef}
      className={className}
      onPlayCapture={({ target }) => {
        if (target instanceof HTMLMediaElement && !target.autoplay) setPlayed(true);
      }}
    >
      {state.at === 'waiting' && <div className="media-state">⏳ Вложение</div>}
      {state.at === 'loading' && (
        <div className="media-state loading">
          <span>🔓 Расшифровка…</span>
          {trace}
        </div>
      )}
      {state.at === 'ready' && children(state.src)}
      {state.at === 'failed' &&
        ((state.failureKind === 'gone' && gone) || (
          <div className="media-state failed" title={state.error}>
            {state.failureKind === 'key' ? (
              <b>{state.error}</b>
            ) : (
              <>
                <b>Не удалось расшифровать файл</b>
                <small>{state.error}</small>
                <button type="button" onClick={retry}>
                  Повторить
                </button>
              </>
            )}
            {trace}
          </div>
        ))}
    </div>
  );
}
