import { serverNow } from '../../chats/server-clock';
import { isRecord } from '../../common/record';
import { readStoredJson, storedText } from '../../platform/stored-text';

const GOOD_FOR_MS = 30 * 24 * 3_600_000;
/** Anybody may invite, so neither one person nor all together can fill the storage. */
const KEPT_MAX = 50;
const KEPT_OF_ONE_MAX = 8;

export interface Invitation {
  room: string;
  /** Who invites, as a bare JID. */
  from: string;
  /** When, by the server's clock. */
  at: number;
}

/** The invitations that haven't led into their rooms yet, also those of earlier runs. */
export function keptInvitations(account: string): Invitation[] {
  const stored = readStoredJson(storedText, storageKey(account));
  return Array.isArray(stored) ? stored.filter(isInvitation).filter(isGood) : [];
}

export function keepInvitation(account: string, invitation: Invitation): void {
  if (!isGood(invitation)) return;
  const { room, from } = invitation;
  const others = keptInvitations(account).filter(
    (kept) => kept.room !== room || kept.from !== from,
  );
  const ofOthers = others.filter((kept) => kept.from !== from);
  const ofThisOne = others.filter((kept) => kept.from === from).slice(1 - KEPT_OF_ONE_MAX);
  store(account, [...ofOthers, ...ofThisOne, invitation].slice(-KEPT_MAX));
}

/** The account is in the room now, or will never be let in. */
export function dropInvitations(account: string, room: string): void {
  const kept = keptInvitations(account);
  const others = kept.filter((invitation) => invitation.room !== room);
  if (others.length < kept.length) store(account, others);
}

function store(account: string, invitations: readonly Invitation[]): void {
  const text = invitations.length > 0 ? JSON.stringify(invitations) : null;
  storedText.write(storageKey(account), text);
}

function isGood({ at }: Invitation): boolean {
  return serverNow() - at < GOOD_FOR_MS;
}

function isInvitation(value: unknown): value is Invitation {
  return (
    isRecord(value) &&
    typeof value.room === 'string' &&
    typeof value.from === 'string' &&
    typeof value.at === 'number'
  );
}

function storageKey(account: string): string {
  return `orvanta.room.invitations.v1:${account}`;
}
