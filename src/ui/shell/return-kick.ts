import { useSession } from '../../chats/store';
import type { ConnState } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { onAppResume } from '../../platform/app-resume';
import { compareClocksAfterSleep } from '../../session/compare-clocks';
import { kickReconnect } from '../../session/connection';

const RESUME_KICK_GAP_MS = 10_000;

export interface ReturnFacts {
  source: 'visible' | 'resume';
  visibility: DocumentVisibilityState;
  jid: BareJid | null;
  conn: ConnState;
  wasOnline: boolean;
  now: number;
  lastKick: number;
}

/** Whether the return of the user or the computer is a reason to try the connection at once. */
export function shouldKickReconnect(facts: ReturnFacts): boolean {
  const { source, visibility, jid, conn, wasOnline, now, lastKick } = facts;
  if (!jid || (source === 'visible' && visibility !== 'visible')) return false;
  // A first login that failed is the user's to correct.
  if (conn === 'error' && !wasOnline) return false;
  const isDown = conn === 'reconnecting' || conn === 'error';
  return isDown && now - lastKick >= RESUME_KICK_GAP_MS;
}

/** Reconnects without waiting when the user comes back or the computer wakes. */
export function kickOnReturn(): () => void {
  let wasOnline = false;
  let lastKick = 0;

  function note(): void {
    const { jid, conn } = useSession.getState();
    wasOnline = Boolean(jid) && (wasOnline || conn === 'online');
  }

  function comeBack(source: ReturnFacts['source']): void {
    const { jid, conn } = useSession.getState();
    const now = Date.now();
    const visibility = document.visibilityState;
    const facts = { source, visibility, jid, conn, wasOnline, now, lastKick };
    if (!shouldKickReconnect(facts)) return;
    lastKick = now;
    kickReconnect(source);
  }

  function wake(): void {
    compareClocksAfterSleep();
    // The line may have died in the sleep without a word; on one that seems fine this only asks.
    if (useSession.getState().conn === 'online') kickReconnect('resume');
    else comeBack('resume');
  }

  const onVisibility = () => comeBack('visible');
  note();
  document.addEventListener('visibilitychange', onVisibility);
  const stops = [useSession.subscribe(note), onAppResume(wake)];
  return () => {
    document.removeEventListener('visibilitychange', onVisibility);
    for (const stop of stops) stop();
  };
}
