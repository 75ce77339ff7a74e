import { getBridge } from '../bridge/bridge';
import { phonePlugin } from '../bridge/mobile';
import { appLog } from './log';

/** Tells when the phone brings the app back or the computer wakes. Returns the end of it. */
export function onAppResume(callback: () => void): () => void {
  let isEnded = false;
  const stopHost = getBridge().onOsResume?.(callback);
  const listening = phonePlugin('App')?.addListener('resume', () => {
    if (!isEnded) callback();
  });
  listening?.catch((error) => appLog.warn('app', 'resume listener failed', error));
  return () => {
    isEnded = true;
    stopHost?.();
    listening?.then((listener) => listener.remove()).catch(() => undefined);
  };
}
