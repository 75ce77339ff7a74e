import { serverNow } from '../../chats/server-clock';
import { storedText } from '../../platform/stored-text';

/** Notes, once, since when this device takes part in an account: nothing older was sealed for it. */
export function noteFirstLook(account: string, isFirst: boolean): void {
  if (storedText.read(storageKey(account))) return;
  // Of a device that has been here for long nobody knows the day.
  storedText.write(storageKey(account), String(isFirst ? serverNow() : 0));
}

export function isOlderThanDevice(account: string, ts: number): boolean {
  return ts < Number(storedText.read(storageKey(account)));
}

function storageKey(account: string): string {
  return `orvanta.firstLook.v1:${account}`;
}
