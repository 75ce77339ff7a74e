import { newNamesFor } from '../cabins/directory/new-names';
import { isFriend } from '../calls/controller';
import { perAccount } from '../chats/account';
import { isRoom } from '../chats/contact-list';
import { devicesOf } from '../chats/live-rooms';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { omemoManager } from '../omemo/manager';
import { canCall } from '../platform/can-call';
import { appLog } from '../platform/log';
import { useSettings } from '../platform/settings';
import { sessionGuard } from '../session/guard';
import { isOwnClientResource } from '../session/resource';
import { rememberLinkDevice } from './book';
import { type DeskId, getLinkDeskId, ownLinkKind } from './desk-id';
import { hasLinkPin, migrateLegacyLinkPassword } from './own-pin';
import { type LinkSignal, readDetails, sendLinkSignal } from './signal';

const CARD_SID = 'cardannounce';
/** Chats leave by the same line and the same encryption, and go first. */
const BETWEEN_TWO_MS = 500;
const ANSWER_PAUSE_MS = 60_000;
/** Lines that break often would else tell everybody again and again. */
const ROUND_PAUSE_MS = 30 * 60_000;

/** What each device has heard of this one, and when. */
const told = perAccount(() => new Map<string, { open: boolean; at: number }>());
/** What number each device has, by its full address. */
const numbers = perAccount(() => new Map<string, DeskId>());

/** Whether a PIN opens this device without anybody there. */
export function isUnattended(): boolean {
  return ownLinkKind() === 'windows' && useSettings.getState().linkOpen;
}

/**
 * Tells the user's people who are there what this device is, and whether its PIN opens it; unless
 * `force` is set, only those who don't know that yet. Whoever comes later tells of their own device,
 * and is answered.
 */
export async function announceLinkCard(force = false): Promise<void> {
  const guard = sessionGuard();
  await migrateLegacyLinkPassword();
  if (!(await omemoManager.whenReady())) return;
  if (force) told().clear();
  for (const device of devicesThere()) {
    if (!guard.current()) return;
    if (hasHeard(device, ROUND_PAUSE_MS)) continue;
    await sendCard(device);
    await new Promise((resolve) => setTimeout(resolve, BETWEEN_TWO_MS));
  }
}

export function takeCard(signal: LinkSignal): void {
  const { id, person: jid, deviceId, kind, from } = signal;
  numbers().set(from, id);
  rememberLinkDevice({ id, jid, deviceId, kind, open: readDetails(signal).open === true });
  if (!hasHeard(from, ANSWER_PAUSE_MS)) void sendCard(from);
}

/** Somebody looks for a number. */
export function answerSearch(signal: LinkSignal): void {
  const isMeant = readDetails(signal).want === getLinkDeskId();
  if (isMeant && !isLinkDenied(signal.person)) void sendCard(signal.from);
}

/** Asks whose device has the number. Fails when nobody can be asked. */
export async function searchNumber(id: DeskId, devices = devicesThere()): Promise<void> {
  const troubles: unknown[] = [];
  for (const device of devices) {
    await sendLinkSignal(device, 'find', `f${id}`, { want: id }).catch((error) => {
      troubles.push(error);
    });
  }
  if (devices.length > 0 && troubles.length === devices.length) throw troubles[0];
}

export function isLinkDenied(person: BareJid): boolean {
  return useSettings.getState().linkDeny.some((jid) => bareJid(jid) === person);
}

/**
 * Whoever was on the list may know the PIN, and the server could put them back there: only the user lets them
 * in again.
 */
export function refuseVisitsOf(person: BareJid): void {
  const { linkDeny, patch } = useSettings.getState();
  if (isFriend(person) && !isLinkDenied(person)) patch({ linkDeny: [...linkDeny, person] });
}

/** The addresses under which somebody can be reached now. */
export function linkDevicesOf(person: BareJid): readonly string[] {
  return isFriend(person) ? devicesOf(person).filter(isOwnClientResource) : [];
}

/** Those of the person's devices that have said one of these numbers before. */
export function linkDevicesWith(ids: readonly DeskId[], person: BareJid): readonly string[] {
  return linkDevicesOf(person).filter((address) => {
    const id = numbers().get(address);
    return id !== undefined && ids.includes(id);
  });
}

/** Somebody is there whose device hasn't said what it is: perhaps it still has to compare this one. */
export function hasSilentDevice(person: BareJid): boolean {
  return linkDevicesOf(person).some((address) => !numbers().has(address));
}

function devicesThere(): readonly string[] {
  const { contacts } = useSession.getState();
  return contacts.flatMap((contact) => (isRoom(contact) ? [] : linkDevicesOf(contact.jid)));
}

/** The newest of it, and not too long ago. */
function hasHeard(device: string, ms: number): boolean {
  const heard = told().get(device);
  return heard?.open === isOpen() && performance.now() - heard.at < ms;
}

async function sendCard(device: string): Promise<void> {
  if (!canCall()) return;
  const open = isOpen();
  told().set(device, { open, at: performance.now() });
  // This is what their devices hear from this one anyway.
  const names = newNamesFor(bareJid(device));
  await sendLinkSignal(device, 'card', CARD_SID, { open }, names).catch((error) => {
    told().delete(device);
    appLog.info('xmpp', 'link card not sent', { device, error });
  });
}

function isOpen(): boolean {
  return isUnattended() && hasLinkPin();
}
