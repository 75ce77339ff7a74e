import { currentAccount } from '../chats/account';
import { findContact, isOwnPerson } from '../chats/contact-list';
import { devicesOf } from '../chats/live-rooms';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import type { Contact } from '../chats/types';
import { bareJid } from '../common/jid';
import { omemoManager } from '../omemo/manager';
import { deviceTrust } from '../omemo/trust';
import { appLog } from '../platform/log';
import { sessionGuard } from '../session/guard';
import { isOwnClientResource } from '../session/resource';
import { DEVICES_NS } from './kinds';
import { sendControl } from './sealing';

/** Whoever is offline has to hear it, too. */
const FOR_LATER = [xml('store', { xmlns: NS.HINTS })];

/**
 * Step: the user has taken a device off their list. If it is still in use it puts itself back, and only
 * their people and their other devices can stop writing to it.
 */
export async function tellOfLostDevice(deviceId: number): Promise<void> {
  const guard = sessionGuard();
  const people = useSession.getState().contacts.filter(isOwnPerson).filter(mayUnderstand);
  const lost = xml('lost', { xmlns: DEVICES_NS, id: deviceId });
  for (const person of [currentAccount().jid, ...people.map(({ jid }) => jid)]) {
    if (!guard.current()) return;
    await sendControl('devices', person, 'chat', lost, { beside: FOR_LATER }).catch((error) => {
      appLog.info('omemo', 'lost device not told', { person, error });
    });
  }
}

/** Clients of other makers would show it as a text. */
function mayUnderstand({ jid }: Contact): boolean {
  const devices = devicesOf(jid);
  return devices.length === 0 || devices.some(isOwnClientResource);
}

/** Sealed control: should the device come back, the user has to compare it first. */
export function takeLostDevice(message: XmlElement, _ageMs: number, teller: number): void {
  const owner = bareJid(message.attrs.from ?? '');
  const id = Number(message.getChild('lost', DEVICES_NS)?.attrs.id);
  const contact = findContact(useSession.getState().contacts, owner);
  const isHeard = owner === currentAccount().jid || isOwnPerson(contact);
  const isOther = id !== teller && id !== omemoManager.getDeviceId();
  if (!isHeard || !isOther || !Number.isSafeInteger(id)) return;
  // Nobody fills the settings with devices that there never were.
  const { allowEncrypt } = deviceTrust.resolveDeviceTrust(owner, id, { recordUnknown: false });
  if (allowEncrypt) deviceTrust.sendDeviceAway(owner, id);
}
