import { create } from 'zustand';
import { useSession } from '../../chats/store';

const OFFLINE_DELAY_WAS_ONLINE_MS = 8_000;
const OFFLINE_DELAY_NEVER_ONLINE_MS = 20_000;

/** Whether to say that there is no network: short breaks end by themselves and alarm nobody. */
export const useIsOffline = create(() => false);

export function watchOffline(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let wasOnline = false;
  const set = (isOffline: boolean) => useIsOffline.setState(isOffline, true);

  function judge(): void {
    const { conn, jid } = useSession.getState();
    clearTimeout(timer);
    if (conn === 'online') {
      wasOnline = true;
      set(false);
    } else if (!navigator.onLine) {
      set(true);
    } else if (!jid) {
      // Whoever isn't logged in misses no connection.
      wasOnline = false;
      set(false);
    } else {
      const delayMs = wasOnline ? OFFLINE_DELAY_WAS_ONLINE_MS : OFFLINE_DELAY_NEVER_ONLINE_MS;
      timer = setTimeout(set, delayMs, true);
    }
  }

  judge();
  const stop = useSession.subscribe(({ conn, jid }, before) => {
    const isSameLine = (conn === 'online') === (before.conn === 'online');
    if (!isSameLine || Boolean(jid) !== Boolean(before.jid)) judge();
  });
  window.addEventListener('online', judge);
  window.addEventListener('offline', judge);
  return () => {
    clearTimeout(timer);
    stop();
    window.removeEventListener('online', judge);
    window.removeEventListener('offline', judge);
    set(false);
  };
}
