import { create } from 'zustand';
import { storedText } from '../platform/stored-text';

const STORAGE_KEY = 'orvanta.guest';

const guestMode = create(() => storedText.read(STORAGE_KEY) === '1');

/** Whether the services are shown to somebody without an account. */
export function useGuestMode(): boolean {
  return guestMode();
}

export function isGuestMode(): boolean {
  return guestMode.getState();
}

/** The choice outlives a restart; where nothing can be stored, it holds until then. */
export function setGuestMode(on: boolean): void {
  storedText.write(STORAGE_KEY, on ? '1' : null);
  guestMode.setState(on, true);
}
