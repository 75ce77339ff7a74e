import { create } from 'zustand';
import { currentAccount, perAccount, whileLoggedIn } from '../chats/account';
import { serverNow } from '../chats/server-clock';
import type { BareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { type DeskId, isLinkKind, type LinkKind, normalizeDeskId } from './desk-id';
import type { LinkSignal } from './signal';

const DAY_MS = 24 * 60 * 60_000;
/** Who wasn't heard of for longer isn't offered any more, and somebody else may have the number. */
const OFFERED_MS = 7 * DAY_MS;
/** So long no other device of the same person passes for it: a stolen phone would wait for that. */
const REMEMBERED_MS = 90 * DAY_MS;
/** Whoever announces more loses the oldest of their own, and nobody else's. */
const MOST_OF_ONE = 8;

/** A device that has announced itself. */
export interface LinkDevice {
  readonly id: DeskId;
  readonly jid: BareJid;
  /** Whose keys have said the number. Entries of older versions learn it from the next card. */
  readonly deviceId?: number;
  readonly kind: LinkKind;
  /** Whoever has its PIN comes in at once. */
  readonly open: boolean;
  /** When it was heard of last. */
  readonly at: number;
  /** What the user has said when asked whether this is the person's number; nothing so far. */
  readonly isTrue?: boolean;
}

const record = perAccount((account) => account.record('orvanta.link.book:', readBook));

/** The devices of the user's people: first whom the user has confirmed, then who has been known longest. */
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
  const computers = computersOf(devices, person);
  const isOther = (one: LinkDevice) => one.jid === person && isOffered(one);
  return computers.find(({ open }) => open) ?? computers[0] ?? devices.find(isOther);
}

export function computersOf(
  devices: readonly LinkDevice[],
  person: BareJid,
): readonly LinkDevice[] {
  return devices.filter((one) => one.jid === person && isComputer(one) && isOffered(one));
}

/** Whose device has this number, as far as anybody has said so. */
export function ownerOf(id: DeskId): LinkDevice | undefined {
  return useLinkBook.getState().devices.find((one) => one.id === id && isOffered(one));
}

/**
 * Whether a device may be sent the proof of a PIN without a question: it can find out the PIN by that, and a
 * stolen phone can say that it is its owner's computer. `isNamed`: the user has chosen the person, and so
 * means the computer that has been known longest.
 */
export function mayLearnPin(
  { id, person, deviceId }: Pick<LinkSignal, 'id' | 'person' | 'deviceId'>,
  isNamed: boolean,
): boolean {
  const { devices } = useLinkBook.getState();
  const own = devices.filter(({ jid, isTrue }) => jid === person && isTrue !== false);
  const device = own.find((one) => one.id === id);
  if (device?.deviceId !== deviceId) return false;
  return device.isTrue === true || (isNamed && device === own.find(isComputer));
}

/**
 * Takes what a device says of itself. A known number keeps its owner, and its device: whoever announces
 * another's would be sent what opens that one's computer.
 */
export function rememberLinkDevice(
  device: Omit<LinkDevice, 'at' | 'isTrue'> & { deviceId: number },
): void {
  const { devices } = useLinkBook.getState();
  const { id, jid, deviceId } = device;
  const owner = ownerOf(id);
  const before = devices.find((one) => one.id === id && one.jid === jid);
  if ((owner && owner !== before) || before?.isTrue === false) return;
  const at = serverNow();
  const isOther = before?.deviceId !== undefined && before.deviceId !== deviceId;
  if (before && (isOther || before.kind === device.kind)) {
    const now = isOther ? { ...before, at } : { ...before, ...device, at };
    save(devices.map((one) => (one === before ? now : one)));
    return;
  }
  // It has one number, and whoever takes another, or becomes a computer, isn't known as that yet.
  const isOutdated = (one: LinkDevice) =>
    one === before || (one.jid === jid && one.deviceId === deviceId && one.isTrue !== false);
  const others = devices.filter((one) => !isOutdated(one));
  const own = others.filter((one) => one.jid === jid).toSorted((a, b) => b.at - a.at);
  const dropped = own.slice(MOST_OF_ONE - 1);
  save([...others.filter((one) => !dropped.includes(one)), { ...device, at }]);
}

/** The user has said whether the number is this person's, and this device has it. */
export function settleOwner(
  { id, person, deviceId }: Pick<LinkSignal, 'id' | 'person' | 'deviceId'>,
  isTrue: boolean,
): void {
  const { devices } = useLinkBook.getState();
  const isMeant = (one: LinkDevice) => one.id === id && one.jid === person;
  const settled = devices.filter(isMeant).map((one) => ({ ...one, deviceId, isTrue }));
  save([...settled, ...devices.filter((one) => !isMeant(one))]);
}

function save(devices: readonly LinkDevice[]): void {
  if (!currentAccount().jid) return;
  const lasting = alive(devices);
  useLinkBook.setState({ devices: lasting });
  record().write(lasting);
}

function alive(devices: readonly LinkDevice[]): LinkDevice[] {
  return devices.filter(({ at, isTrue }) => {
    return serverNow() - at <= (isTrue === false ? OFFERED_MS : REMEMBERED_MS);
  });
}

function isOffered({ at, isTrue }: LinkDevice): boolean {
  return isTrue !== false && serverNow() - at <= OFFERED_MS;
}

function isComputer({ kind }: LinkDevice): boolean {
  return kind === 'windows';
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
