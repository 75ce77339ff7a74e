import { currentAccount } from '../../chats/account';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { type BareJid, bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { appLog } from '../../platform/log';
import { sendControl } from '../../signals/sealing';
import { loadRoomCatalog, rememberRoom } from './catalog';
import { findCabin } from './catalog-entries';
import { knownCabins } from './names';

const CABINS_NS = 'urn:orvanta:cabins:0';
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

/** A device that was just compared may know the names, or have asked for them in vain. */
export function exchangeNames(): void {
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
  const done = name ? learn(room, name, pin) : answer(room);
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

function tellOwnDevices(attrs: Record<string, string>): Promise<void> {
  const element = xml('cabin', { xmlns: CABINS_NS, ...attrs });
  return sendControl('cabins', currentAccount().jid, 'chat', element, { beside: BESIDE });
}
