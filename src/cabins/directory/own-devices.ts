import { currentAccount } from '../../chats/account';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { appLog } from '../../platform/log';
import { sendControl } from '../../signals/sealing';
import { loadRoomCatalog, rememberRoom, renameRoom } from './catalog';
import { findCabin } from './catalog-entries';
import { knownCabins } from './names';
import { CABINS_NS, newNamesOf, readNames, takeNewNames } from './new-names';

const BESIDE = ['no-store', 'no-copy'].map((hint) => xml(hint, { xmlns: NS.HINTS }));

/**
 * A device that came after the invitation doesn't know what a cabin is called, and the server mustn't.
 * So it asks the user's others, without a name.
 */
export async function askForName(room: BareJid): Promise<void> {
  const known = findCabin(await loadRoomCatalog(), room);
  if (known || !(await omemoManager.whenReady())) return;
  await tellOwnDevices({ jid: room });
}

/** Calls a cabin something else on all devices of the user. Others hear of it from its owner, with a card. */
export async function renameCabin(room: BareJid, name: string): Promise<void> {
  await renameRoom(room, name);
  // Whoever isn't there asks for it when they are back.
  void tellNewNames({}).catch(() => {});
}

/** Online step: the user may have called cabins something else while this device was away. */
export async function compareNewNames(): Promise<void> {
  if (knownCabins().length === 0 || !(await omemoManager.whenReady())) return;
  // Nobody may be there to answer.
  await tellNewNames({ asks: 'names' }).catch(() => {});
}

/** A device that was just compared may know the names, or have asked for them in vain. */
export function exchangeNames(): void {
  void compareNewNames();
  for (const room of knownCabins()) {
    Promise.all([askForName(room), answer(room)]).catch(() => {});
  }
}

/** Sealed control: another device of the user asks, or has the answer. */
export function takeCabinName(message: XmlElement): void {
  const element = message.getChild('cabin', CABINS_NS);
  if (!element || bareJid(message.attrs.from ?? '') !== currentAccount().jid) return;
  const { jid = '', name, pin } = element.attrs;
  const room = bareJid(jid);
  const done = !jid ? takeAll(element) : name ? learn(room, name, pin) : answer(room);
  done.catch((error) => appLog.info('room', 'cabin name not passed on', { room, error }));
}

async function answer(room: BareJid): Promise<void> {
  const known = findCabin(await loadRoomCatalog(), room);
  if (known)
    await tellOwnDevices({ jid: room, name: known.name, ...(known.pin && { pin: known.pin }) });
}

async function learn(room: BareJid, name: string, pin: string | undefined): Promise<void> {
  const isMissing = !findCabin(await loadRoomCatalog(), room);
  if (isMissing && knownCabins().includes(room)) await rememberRoom(room, name, undefined, pin);
}

/** Another device of the user tells all new names that it knows, and perhaps asks for newer ones. */
async function takeAll(word: XmlElement): Promise<void> {
  await takeNewNames(word, currentAccount().jid);
  if (!word.attrs.asks) return;
  const told = new Map(readNames(word).map(({ jid, namedAt }) => [jid, namedAt]));
  const cabins = await loadRoomCatalog();
  const isBehind = cabins.some(({ jid, namedAt = 0 }) => namedAt > (told.get(jid) ?? 0));
  if (isBehind) await tellNewNames({});
}

async function tellNewNames(attrs: Record<string, string>): Promise<void> {
  await tellOwnDevices(attrs, newNamesOf(await loadRoomCatalog()));
}

function tellOwnDevices(
  attrs: Record<string, string>,
  names: readonly XmlElement[] = [],
): Promise<void> {
  const element = xml('cabin', { xmlns: CABINS_NS, ...attrs }, ...names);
  return sendControl('cabins', currentAccount().jid, 'chat', element, { beside: BESIDE });
}
