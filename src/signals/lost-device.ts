import { type Account, currentAccount, perAccount } from '../chats/account';
import { isOwnPerson } from '../chats/contact-list';
import { devicesOf } from '../chats/live-rooms';
import { serverNow } from '../chats/server-clock';
import { NS, newStanzaId, parseXml, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { hasNoDevices, publishedDevices } from '../omemo/devices-to-check';
import { createLastingTask } from '../omemo/lasting-task';
import { omemoManager } from '../omemo/manager';
import { allRoomRecipients } from '../omemo/room-recipients';
import { deviceTrust } from '../omemo/trust';
import { appLog } from '../platform/log';
import { isOwnClientResource } from '../session/resource';
import { getXmpp, requireXmpp } from '../session/runtime';
import { CONTROL_NS, DEVICES_NS } from './kinds';
import { takeSealedControl } from './routes';
import { sealedControls } from './sealing';

const FIRST_PAUSE_MS = 500;
const MAX_HEARD = 200;
const MAX_LOST = 20;
const MAX_LOCKED = 20;
const LONGEST_LOCKED = 20_000;

/** A device of the user that others must not write to. */
interface LostDevice {
  deviceId: number;
  /** When the user has taken it off the list. */
  at: number;
  told: readonly BareJid[];
}

const news = perAccount(createNews);

/**
 * Which words were taken in. They are said again, also when the user has compared the device that came
 * back.
 */
const heard = perAccount(({ record }) => record('orvanta.lostDevicesHeard.v1:', readTexts));

/** Words of devices that the user hasn't compared yet: often of the new one, in place of the lost one. */
const locked = perAccount(({ record }) => record('orvanta.lostDevicesLocked.v1:', readTexts));

/**
 * Step: the user has taken a device off their list. If it is still in use it puts itself back, and only
 * others can stop writing to it.
 */
export function noteLostDevice(deviceId: number): void {
  news().add(deviceId);
}

/** Online step, and whenever somebody can read at last: tells whoever hasn't heard it. */
export function tellOfLostDevices(): void {
  news().tell();
}

/** Step: the user has compared a device, and that has heard nothing until now. */
export function repeatLostDevices(): void {
  news().repeat();
}

/** Sealed control: should the device come back, the user has to compare it first. */
export function takeLostDevice(message: XmlElement, _ageMs: number, teller: number): void {
  const owner = senderOf(message);
  const { id, at } = message.getChild('lost', DEVICES_NS)?.attrs ?? {};
  const deviceId = Number(id);
  const isOther = deviceId !== teller && deviceId !== omemoManager.getDeviceId();
  if (!Number.isSafeInteger(deviceId) || !isOther || !writersWith().includes(owner)) return;
  // As a number it is short, whatever somebody has written there.
  const word = `${owner} ${deviceId} ${Number(at)}`;
  const known = heard().read();
  if (known.includes(word)) return;
  heard().write(withWord(known, word, MAX_HEARD, (other) => other.split(' ', 1)[0]));
  // Nobody fills the settings with devices that there never were.
  const isKnown = isLetIn(owner, deviceId) || deviceTrust.maySendAway(owner, deviceId);
  if (isKnown) deviceTrust.sendDeviceAway(owner, deviceId, Number(at));
}

/** Step: a sealed control didn't open. The user may compare the device that has sent it. */
export function keepLockedWord(message: XmlElement): void {
  const { kind } = message.getChild('control', CONTROL_NS)?.attrs ?? {};
  const text = message.toString();
  const isKept = kind === 'devices' && writersWith().includes(senderOf(message));
  if (!isKept || text.length > LONGEST_LOCKED) return;
  locked().write(withWord(locked().read(), text, MAX_LOCKED, (word) => senderOf(parseXml(word))));
}

/** Step: the user has compared a device. What stays locked is kept again. */
export function openLockedWords(): void {
  const words = locked().read();
  locked().write([]);
  for (const word of words) {
    const message = parseXml(word);
    if (message) takeSealedControl(message);
  }
}

function senderOf(message: XmlElement | null): BareJid {
  return bareJid(message?.attrs.from ?? '');
}

/** With one more. Where there are too many, whoever has said most of them loses the oldest. */
function withWord(
  words: readonly string[],
  word: string,
  limit: number,
  ownerOf: (word: string) => string | undefined,
): readonly string[] {
  const all = [...words.filter((other) => other !== word), word];
  if (all.length <= limit) return all;
  const owners = all.map(ownerOf);
  const counts = owners.map((owner) => owners.filter((other) => other === owner).length);
  return all.toSpliced(counts.indexOf(Math.max(...counts)), 1);
}

/** What this device has to tell. It outlives broken lines and the end of the program. */
function createNews(account: Account) {
  const lost = account.record('orvanta.lostDevices.v1:', readLost);
  const telling = createLastingTask({
    name: 'word of lost devices',
    pauseMs: FIRST_PAUSE_MS,
    isOnline: () => account.isCurrent() && getXmpp() !== null,
    run: tellAll,
  });

  /** False when some of them have to be told again. */
  async function tellAll(): Promise<boolean> {
    if (!(await omemoManager.whenReady()) || !account.isCurrent()) return false;
    const people = writersWith().filter(mayUnderstand);
    const outcomes: (boolean | Promise<boolean>)[] = [];
    for (const device of lost.read()) {
      // The user may have found it again.
      if (isLetIn(account.jid, device.deviceId)) continue;
      // One after the other, so that no chat waits.
      for (const person of people.filter((one) => !device.told.includes(one))) {
        if (!account.isCurrent()) return true;
        const sent = await tellOne(person, device).catch((error) => {
          appLog.info('omemo', 'lost device not told', { person, error });
        });
        outcomes.push(sent?.isTaken ?? false);
      }
    }
    return (await Promise.all(outcomes)).every(Boolean);
  }

  /** Resolves once the word has left. */
  async function tellOne(
    person: BareJid,
    { deviceId, at }: LostDevice,
  ): Promise<{ isTaken: Promise<boolean> }> {
    const client = requireXmpp();
    const word = xml('lost', { xmlns: DEVICES_NS, id: deviceId, at });
    const sealed = await sealedControls.sealControl('devices', person, 'chat', word);
    // Whoever is offline has to hear it, too.
    const forLater = xml('store', { xmlns: NS.HINTS });
    const attributes = { type: 'chat', to: person, id: newStanzaId('m') };
    const message = xml('message', attributes, ...sealed, forLater);
    const isTaken = client.isTaken(message);
    void isTaken.then((hasServerIt) => {
      if (!hasServerIt) return;
      const withPerson = (device: LostDevice) =>
        device.deviceId === deviceId ? { ...device, told: [...device.told, person] } : device;
      lost.write(lost.read().map(withPerson));
    });
    await client.send(message);
    return { isTaken };
  }

  function tell(): void {
    if (lost.read().length === 0) return;
    telling.request();
    telling.resume();
  }

  return {
    add(deviceId: number): void {
      const others = lost.read().filter((device) => device.deviceId !== deviceId);
      lost.write([...others, { deviceId, at: serverNow(), told: [] }].slice(-MAX_LOST));
      telling.request();
    },

    tell,

    /** Whoever meets the user's devices only now has never known those that are off the list. */
    repeat(): void {
      const listed = publishedDevices().flatMap(([jid, id]) => (jid === account.jid ? id : []));
      const isBack = ({ deviceId }: LostDevice) => listed.includes(deviceId);
      if (!lost.read().some(isBack)) return;
      lost.write(lost.read().map((device) => (isBack(device) ? { ...device, told: [] } : device)));
      tell();
    },
  };
}

/** Whose devices write to those of the user: the own ones, and those of the people in chats and groups. */
function writersWith(): readonly BareJid[] {
  const { jid } = currentAccount();
  const people = useSession.getState().contacts.filter(isOwnPerson);
  const readers = Object.values(allRoomRecipients(jid)).flat();
  return [...new Set([jid, ...people.map((person) => person.jid), ...readers])];
}

/** Who has no keys yet hears it later. Clients of other makers would show it as a text. */
function mayUnderstand(person: BareJid): boolean {
  const devices = devicesOf(person);
  return !hasNoDevices(person) && (devices.length === 0 || devices.some(isOwnClientResource));
}

function isLetIn(owner: BareJid, deviceId: number): boolean {
  return deviceTrust.resolveDeviceTrust(owner, deviceId, { recordUnknown: false }).allowEncrypt;
}

function readLost(stored: unknown): readonly LostDevice[] {
  const devices = Array.isArray(stored) ? stored.filter(isRecord) : [];
  return devices.map(({ deviceId, at, told }) => ({
    deviceId: Number(deviceId),
    at: Number(at),
    told: readTexts(told).map(bareJid),
  }));
}

function readTexts(stored: unknown): readonly string[] {
  return Array.isArray(stored) ? stored.filter((text) => typeof text === 'string') : [];
}
