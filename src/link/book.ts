import { create } from 'zustand';
import { currentAccount, perAccount, whileLoggedIn } from '../chats/account';
import { serverNow } from '../chats/server-clock';
import type { BareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { type DeskId, isLinkKind, type LinkKind, normalizeDeskId } from './desk-id';

const LIFE_MS = 7 * 24 * 60 * 60_000;
/** Whoever announces more loses the oldest of their own, and nobody else's. */
const MOST_OF_ONE = 8;

/** A device that has announced itself. */
export interface LinkDevice {
  readonly id: DeskId;
  readonly jid: BareJid;
  readonly kind: LinkKind;
  /** Whoever has its PIN comes in at once. */
  readonly open: boolean;
  /** When it was heard of last. */
  readonly at: number;
  /** What the user has said when asked whether this is the person's number; nothing so far. */
  readonly isTrue?: boolean;
}

const record = perAccount((account) => account.record('orvanta.link.book:', readBook));

/** The devices of the user's people, the newest first. */
export const useLinkBook = create<{ devices: readonly LinkDevice[] }>()(() => ({ devices: [] }));

whileLoggedIn(() => {
  useLinkBook.setState({ devices: alive(record().read()) });
  return () => useLinkBook.setState({ devices: [] });
});

/** The computer that a press on the person's name means, first one that a PIN opens; else another device. */
export function findLinkDevice(
  devices: readonly LinkDevice[],
  person: BareJid,
): LinkDevice | undefined {
  const own = devices.filter(({ jid, isTrue }) => jid === person && isTrue !== false);
  const computers = own.filter(({ kind }) => kind === 'windows');
  return computers.find(({ open }) => open) ?? computers[0] ?? own[0];
}

/** Whose device has this number, as far as anybody has said so. */
export function ownerOf(id: DeskId): LinkDevice | undefined {
  return useLinkBook.getState().devices.find((one) => one.id === id && one.isTrue !== false);
}

/**
 * Takes what a device says of itself. A known number keeps its owner: whoever announces another's
 * would be sent what opens that one's computer.
 */
export function rememberLinkDevice(device: Omit<LinkDevice, 'at' | 'isTrue'>): void {
  const { devices } = useLinkBook.getState();
  const owner = ownerOf(device.id);
  const before = devices.find(({ id, jid }) => id === device.id && jid === device.jid);
  if ((owner && owner !== before) || before?.isTrue === false) return;
  const others = devices.filter((one) => one !== before);
  const own = others.filter(({ jid }) => jid === device.jid);
  const dropped = own.slice(MOST_OF_ONE - 1);
  const now = { ...device, at: serverNow(), isTrue: before?.isTrue };
  save([now, ...others.filter((one) => !dropped.includes(one))]);
}

/** The user has said whether the number is this person's. */
export function settleOwner(id: DeskId, person: BareJid, isTrue: boolean): void {
  const { devices } = useLinkBook.getState();
  save(devices.map((one) => (one.id === id && one.jid === person ? { ...one, isTrue } : one)));
}

function save(devices: readonly LinkDevice[]): void {
  if (!currentAccount().jid) return;
  const lasting = alive(devices);
  useLinkBook.setState({ devices: lasting });
  record().write(lasting);
}

function alive(devices: readonly LinkDevice[]): LinkDevice[] {
  return devices.filter(({ at }) => serverNow() - at <= LIFE_MS);
}

function readBook(stored: unknown): readonly LinkDevice[] {
  return Array.isArray(stored) ? stored.filter(isDevice) : [];
}

function isDevice(value: unknown): value is LinkDevice {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    normalizeDeskId(value.id) === value.id &&
    typeof value.jid === 'string' &&
    isLinkKind(value.kind) &&
    Number.isFinite(value.at)
  );
}
