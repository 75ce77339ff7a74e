import { isNativeAndroid, phonePlugin } from '../bridge/mobile';

/** Calls back with the chat whose notice was pressed on a phone, until the returned function is called. */
export function followNoticeTaps(open: (peer: unknown) => void): () => void {
  if (!isNativeAndroid()) return () => {};
  const life = new AbortController();
  const { signal } = life;
  const tell = (peer: unknown) => {
    if (peer && !signal.aborted) open(peer);
  };
  // Asked each time, so that the phone doesn't keep what this page has heard already.
  const take = async (heard?: unknown) => tell((await takeOpenChat()) || heard);
  const onOpen = ({ detail }: CustomEventInit<unknown>) => void take(detail);
  window.addEventListener('orvanta-open-chat', onOpen, { signal });
  const onVisible = () => void (document.hidden || take());
  document.addEventListener('visibilitychange', onVisible, { signal });
  const listening = phonePlugin('LocalNotifications')?.addListener(
    'localNotificationActionPerformed',
    ({ notification }) => tell(notification.extra?.peerJid),
  );
  listening?.catch(() => {});
  // The press may have started the app.
  void take();
  return () => {
    life.abort();
    listening?.then((listener) => listener.remove()).catch(() => {});
  };
}

async function takeOpenChat(): Promise<string> {
  try {
    const pressed = await phonePlugin('KeepAlive')?.takeOpenChat();
    return pressed?.peer ?? '';
  } catch {
    return '';
  }
}
