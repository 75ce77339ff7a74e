import { type ReactNode, useRef, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { useIsNear } from '../../kit/useIsNear';
import { soundAlone } from '../../media/own/one-sound';
import { mediaJournalId } from '../../messaging/files/decrypt-media';
import { useDownloads } from '../../messaging/files/downloads';
import { Icon } from '../../visuals/icons';
import { useListState } from '../parts/list-state';
import { useDecryptedMedia } from './useDecryptedMedia';
import './LazyMedia.css';

interface LazyMediaProps {
  url: string;
  mime?: string;
  chat: BareJid;
  /** Nobody but the reader decides that its server is asked for it. */
  isForeign: boolean;
  className: string;
  /** Stands for a file that the server no longer has. */
  gone: ReactNode;
  /** `isAwaited`: the reader has asked to see it. */
  children: (src: string, isAwaited: boolean) => ReactNode;
}

/** The place of a file in the conversation. The file is fetched when the reader comes near. */
export function LazyMedia(props: LazyMediaProps) {
  const { url, mime, chat, isForeign, className, gone, children } = props;
  const boxRef = useRef<HTMLDivElement>(null);
  const isNear = useIsNear(boxRef);
  // What plays goes on playing when the reader turns to something else.
  const [hasPlayed, setPlayed] = useState(false);
  const isWanted = isNear || hasPlayed;
  const [isAwaited, setAwaited] = useState(false);
  const { state, ask } = useDecryptedMedia(url, { mime, chat, isForeign, isWanted });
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
        if (!(target instanceof HTMLMediaElement) || target.autoplay) return;
        setPlayed(true);
        if (!target.muted) soundAlone(target);
      }}
    >
      {state.at === 'waiting' && <div className="media-state">⏳ Вложение</div>}
      {state.at === 'loading' && (
        <div className="media-state loading">
          <span>
            🔓 Расшифровка… <DownloadPercent url={url} />
          </span>
          {trace}
        </div>
      )}
      {state.at === 'ready' && children(state.src, isAwaited)}
      {state.at === 'unasked' && (
        <button
          type="button"
          className="msg-film-start"
          title={state.isHere ? 'Смотреть' : 'Скачать и смотреть'}
          aria-label={state.isHere ? 'Смотреть' : 'Скачать и смотреть'}
          onClick={() => {
            setAwaited(true);
            ask();
          }}
        >
          <Icon name={state.isHere ? 'play' : 'download'} size={26} />
        </button>
      )}
      {state.at === 'failed' &&
        (state.failureKind === 'gone' ? (
          gone
        ) : (
          <div className="media-state failed" title={state.error}>
            {state.failureKind === 'key' ? (
              <b>{state.error}</b>
            ) : (
              <>
                <b>Не удалось расшифровать файл</b>
                <small>{state.error}</small>
                <button type="button" onClick={ask}>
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

function DownloadPercent({ url }: { url: string }) {
  const percent = useDownloads((downloads) => downloads.percent[url]);
  return percent === undefined ? null : `${percent}%`;
}
