/*
 * Keeps a salted hash for each cabin that has a password, and tells the screens only who set it
 * and until when. The records stay in this module; showPasswords drops the expired ones and copies
 * the rest into the store, so it has to follow every change to the map.
 */
import { bytesToHex } from '../common/bytes';
import { persistRooms } from './absent';
import { DONE, NOT_ACTIVE, ROLE_TOO_LOW, type RoomsResult, refusal } from './result';
import { hasRoomPermission } from './roles';
import { roomsStore } from './store';
import type { PasswordInfo } from './types';

const SALT_BYTES = 12;
const HOUR_MS = 3_600_000;
const PASSWORD_PERIODS = { '1h': HOUR_MS, '24h': 24 * HOUR_MS, '7d': 7 * 24 * HOUR_MS };

export type PasswordPeriod = keyof typeof PASSWORD_PERIODS;

interface PasswordRecord extends PasswordInfo {
  /** Of the salt followed by the password, which itself is kept nowhere. */
  readonly hash: string;
  /**
   * Hex text, 24 digits for 12 bytes. The digest covers these digits, not the raw bytes.
   */
  readonly salt: string;
  readonly setAt: number;
}

/** By cabin. Screens only get to know that there is one. */
const records = new Map<string, PasswordRecord>();

/** For the open cabin. */
export async function setChannelPassword(
  password: string,
  period: PasswordPeriod,
): Promise<RoomsResult> {
  const { channelId, displayName } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  if (!hasRoomPermission('password.set')) return ROLE_TOO_LOW;
  if (!password) return refusal('Пароль не может быть пустым');
  // Browsers offer crypto.subtle in secure contexts only.
  if (!crypto.subtle) return refusal('WebCrypto is not available');
  // The record is complete before it enters the map, where it replaces an earlier one of the same
  // cabin.
  records.set(channelId, await makePasswordRecord(password, period, displayName, Date.now()));
  showPasswords();
  return persistRooms('Хранилище недоступно: пароль не сохранился.');
}

export async function clearChannelPassword(): Promise<RoomsResult> {
  const { channelId } = roomsStore.getState();
  if (channelId === null) return NOT_ACTIVE;
  if (!hasRoomPermission('password.set')) return ROLE_TOO_LOW;
  records.delete(channelId);
  showPasswords();
  return DONE;
}

export function hasChannelPassword(channelId: string): boolean {
  // Checked against the clock on each call, because the copy in the store stays there after it
  // expires, until showPasswords next runs.
  return passwordValid(roomsStore.getState().passwords[channelId], Date.now());
}

export async function makePasswordRecord(
  password: string,
  period: PasswordPeriod,
  setBy: string,
  setAt: number,
): Promise<PasswordRecord> {
  const salt = bytesToHex(crypto.getRandomValues(new Uint8Array(SALT_BYTES)));
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(salt + password));
  const hash = bytesToHex(new Uint8Array(digest));
  return { hash, salt, setAt, expiresAt: setAt + PASSWORD_PERIODS[period], setBy };
}

export function passwordValid(password: PasswordInfo | undefined, now: number): boolean {
  // The end itself no longer counts: with "1h" set at 0, the last valid moment is 3,599,999.
  return password !== undefined && now < password.expiresAt;
}

function showPasswords(): void {
  const now = Date.now();
  // A Map allows entries to be deleted while it is being walked through.
  for (const [id, record] of records) if (!passwordValid(record, now)) records.delete(id);
  // Hash and salt are left out here, which keeps them from the store.
  const infos = Array.from(records, ([id, { expiresAt, setBy }]) => [id, { expiresAt, setBy }]);
  roomsStore.setState({ passwords: Object.fromEntries(infos) });
}
