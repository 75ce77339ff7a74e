import { type ReactNode, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { getBridge } from '../../bridge/bridge';
import { chatName } from '../../chats/chat-name';
import { detectPlatform } from '../../platform/detect';
import { endLinkSession } from '../link';
import { openLinkHub } from '../open-hub';
import { linkSessionView, useDeskState, useLinkSession } from '../state';
import { openLinkWindow } from './link-window';
import './LinkPlaque.css';

/** Somebody visits this computer: seen over everything, and ended from anywhere. */
export function LinkPlaque() {
  const session = useLinkSession();
  const isSeen = useDeskState((desk) => desk.watching !== '');
  if (!session.peer || linkSessionView(session) !== 'plaque') return null;
  const plaque = <Plaque name={chatName(session.peer)} />;
  return (
    <>
      {plaque}
      {isSeen && detectPlatform() === 'desktop' && <OverPrograms>{plaque}</OverPrograms>}
    </>
  );
}

function Plaque({ name }: { name: string }) {
  const isMoved = useDeskState((desk) => desk.control === 'on');
  const isSeen = useDeskState((desk) => desk.watching !== '');
  function openHub(): void {
    void getBridge().windowFocus?.();
    openLinkHub();
  }
  return (
    <div className={isMoved ? 'link-plaque moved' : 'link-plaque'} role="status" title={name}>
      <button type="button" className="link-plaque-text" onClick={openHub}>
        <span>Идёт сеанс</span>
        <i aria-hidden>·</i>
        <b>{name}</b>
        {isSeen && <small>{isMoved ? 'управляет, буфер общий' : 'видит экран'}</small>}
      </button>
      <button type="button" className="link-plaque-end" onClick={() => void endLinkSession()}>
        Остановить
      </button>
    </div>
  );
}

/** The visitor works in other programs, and this window lies behind them. */
function OverPrograms({ children }: { children: ReactNode }) {
  const [place, setPlace] = useState<HTMLElement | null>(null);
  useEffect(() => {
    const own = openLinkWindow('Идёт сеанс', () => setPlace(null), 'orvanta-link-plaque');
    setPlace(own?.root ?? null);
    return () => own?.close();
  }, []);
  return place && createPortal(children, place);
}
