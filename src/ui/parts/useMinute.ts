import { useSyncExternalStore } from 'react';
import { serverNow } from '../../chats/server-clock';

const MINUTE_MS = 60_000;

/** The time by which messages are dated, in whole minutes; whoever asks is drawn again when it changes. */
export function useMinute(): number {
  return useSyncExternalStore(everyMinute, currentMinute);
}

function everyMinute(notify: () => void): () => void {
  const timer = setInterval(notify, MINUTE_MS);
  // Timers sleep with the computer.
  document.addEventListener('visibilitychange', notify);
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', notify);
  };
}

function currentMinute(): number {
  return Math.floor(serverNow() / MINUTE_MS) * MINUTE_MS;
}
