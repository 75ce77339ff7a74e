import { afterEach, expect, it, vi } from 'vitest';
import { parseXml, type XmlElement, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import type { XmppClient } from '../session/client';
import { connectPeer, householdAccounts, type TestAccount } from '../session/testing';
import { writeEnvelope } from './envelope';
import type { RepairPhase } from './repair-phases';
import { saveRoomRecipients } from './room-recipients';
import { approve, startDevice, type TestDevice } from './testing/devices';
import { installHostStore, removeHostStore } from './testing/host-store';

const TEXT = 'Ужин в семь';
const ROOM = bareJid('family@groups.household.test');
const MINUTE_MS = 60_000;

type Device = Awaited<ReturnType<typeof start>>;

const devices: TestDevice[] = [];
afterEach(async () => {
  vi.useRealTimers();
  await Promise.all(devices.splice(0).map((device) => device.stop()));
  removeHostStore();
});

async function start(
  account: TestAccount,
  name: string,
  plant?: Parameters<typeof startDevice>[2],
) {
  const phases: RepairPhase[] = [];
  const showRepair = (_: string, phase: RepairPhase) => void phases.push(phase);
  const device = await startDevice(account, name, (client) => ({ showRepair, ...plant?.(client) }));
  devices.push(device);
  return { ...device, name, phases };
}

/** What the next message says; null when it does not open. What only repairs a session says nothing. */
async function readText(device: Device): Promise<string | null> {
  const text = await device.read();
  return text === '' ? readText(device) : text;
}

async function exchange(from: Device, to: Device): Promise<string | null> {
  await from.write(to.account.jid, TEXT);
  return readText(to);
}

/** Both write before either has heard of the other. */
async function cross(one: Device, other: Device): Promise<(string | null)[]> {
  await Promise.all([one.write(other.account.jid, TEXT), other.write(one.account.jid, TEXT)]);
  return [await readText(one), await readText(other)];
}

/** Resolves when nobody repairs anything any more. */
const repaired = (...sides: Device[]) =>
  vi.waitFor(
    () => {
      for (const { phases } of sides) expect(phases.at(-1) ?? 'ok').toBe('ok');
    },
    { timeout: 20_000 },
  );

const forget = ({ keys, account }: Device, { account: peer, deviceId }: Device) =>
  keys.workerRemoveSession(account.jid, peer.jid, deviceId);

/** What the other side has never got, as after months away. */
const loseMessages = ({ keys, account }: Device, { account: peer, deviceId }: Device) =>
  Promise.all(
    Array.from({ length: 2001 }, () =>
      keys.workerEncryptKey(account.jid, peer.jid, deviceId, btoa('x'.repeat(32))),
    ),
  );

type Break = (phone: Device, desk: Device) => Promise<unknown>;

it.each<[string, Break]>([
  ['its reader has lost the session', (phone, desk) => forget(desk, phone)],
  ['its sender has lost the session', (phone, desk) => forget(phone, desk)],
  [
    'both have lost the session',
    (phone, desk) => Promise.all([forget(phone, desk), forget(desk, phone)]),
  ],
  ['one of them is 2,000 messages ahead', (phone, desk) => loseMessages(phone, desk)],
])('heals with the next message when %s', async (_, breakSession) => {
  const { mama, papa } = await householdAccounts();
  const [phone, desk] = [await start(mama, 'phone'), await start(papa, 'desk')];
  expect([await exchange(phone, desk), await exchange(desk, phone)]).toEqual([TEXT, TEXT]);
  await breakSession(phone, desk);
  await cross(phone, desk);
  await repaired(phone, desk);
  expect([await exchange(desk, phone), await exchange(phone, desk)]).toEqual([TEXT, TEXT]);
  for (let turn = 0; turn < 3; turn++) expect(await cross(phone, desk)).toEqual([TEXT, TEXT]);
});

it('heals after both sides have come back with keys of last week', async () => {
  const host = installHostStore();
  const { mama, papa } = await householdAccounts();
  const [phone, desk] = [await start(mama, 'phone'), await start(papa, 'desk')];
  expect([await exchange(phone, desk), await exchange(desk, phone)]).toEqual([TEXT, TEXT]);
  const backup = new Map(host.files);
  for (let turn = 0; turn < 4; turn++) expect(await cross(phone, desk)).toEqual([TEXT, TEXT]);
  for (const { manager, account, name } of [phone, desk]) {
    await manager.forgetLogin();
    const file = `${account.jid}#${name}`;
    host.files.set(file, backup.get(file) ?? {});
    await manager.init(account.jid);
    await cross(phone, desk);
    await repaired(phone, desk);
    expect(await cross(phone, desk)).toEqual([TEXT, TEXT]);
  }
});

it('repairs the sessions of a room and those between the devices of one person', async () => {
  const { mama, papa } = await householdAccounts();
  const plant = () => ({ resolveMucOccupantJid: () => mama.jid });
  const phone = await start(mama, 'phone');
  const tablet = await start(mama, 'tablet', plant);
  const desk = await start(papa, 'desk', plant);
  await approve(tablet, phone, desk);
  await approve(phone, tablet, desk);
  saveRoomRecipients(mama.jid, ROOM, [papa.jid]);
  const sayInRoom = async (id: string) => {
    const options = { members: [mama.jid, papa.jid], messageId: id };
    const sealed = await phone.manager.encryptMessage(ROOM, TEXT, options);
    const message = xml('message', { type: 'groupchat', from: `${ROOM}/Мама`, id }, sealed);
    return Promise.all([desk, tablet].map(({ manager }) => manager.decryptMessage(message)));
  };
  expect(await sayInRoom('m1')).toEqual([TEXT, TEXT]);
  await forget(desk, phone);
  await forget(tablet, phone);
  expect(await sayInRoom('m2')).toEqual([null, null]);
  await repaired(desk, tablet);
  // The server says twice what one device of an account writes to the other.
  for (let sessions = 0; sessions < 2; ) sessions += (await phone.read()) === '' ? 1 : 0;
  expect(await sayInRoom('m3')).toEqual([TEXT, TEXT]);
});

it('repairs the sessions of the family while a stranger sends what nobody can open', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const phone = await start(mama, 'phone', () => ({ follows: (jid) => jid === papa.jid }));
  const desk = await start(papa, 'desk');
  expect([await exchange(phone, desk), await exchange(desk, phone)]).toEqual([TEXT, TEXT]);
  const foreign = await connectPeer(stranger);
  const noise = btoa('x'.repeat(64));
  const key = { deviceId: phone.deviceId, isPreKey: false, body: noise };
  for (let senderDevice = 1; senderDevice <= 20; senderDevice++) {
    const sealed = { senderDevice, keys: [key], ivB64: noise, payloadB64: noise };
    const message = { type: 'chat', to: mama.jid, id: `m-${senderDevice}` };
    await foreign.send(xml('message', message, writeEnvelope(sealed)));
    expect(await phone.read()).toBeNull();
  }
  await foreign.stop();

  await forget(phone, desk);
  expect(await exchange(desk, phone)).toBeNull();
  expect(await desk.read()).toBe('');
  expect(await exchange(desk, phone)).toBe(TEXT);
});

it('knows all devices of somebody whose first message did not open', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone', () => ({ follows: () => false }));
  const [desk, tablet] = [await start(papa, 'desk'), await start(papa, 'tablet')];
  const noise = btoa('x'.repeat(64));
  const key = { deviceId: phone.deviceId, isPreKey: false, body: noise };
  const sealed = { senderDevice: desk.deviceId, keys: [key], ivB64: noise, payloadB64: noise };
  const message = { type: 'chat', to: mama.jid, id: 'm-1' };
  await desk.client.send(xml('message', message, writeEnvelope(sealed)));
  expect(await phone.read()).toBeNull();
  await repaired(phone);
  expect(await exchange(desk, phone)).toBe(TEXT);
  expect(await exchange(tablet, phone)).toBe(TEXT);
});

it('leaves a device alone that can never be repaired, and one that nobody has approved', async () => {
  const { mama, papa } = await householdAccounts();
  const sent: string[] = [];
  const phone = await start(mama, 'phone');
  const desk = await start(papa, 'desk', (client) => {
    const line: XmppClient = {
      ...client,
      send: (stanza) => {
        sent.push(String(stanza));
        return client.send(stanza);
      },
      iqCaller: {
        request: (iq, limitMs) => {
          sent.push(String(iq));
          return client.iqCaller.request(iq, limitMs);
        },
      },
    };
    return { getXmpp: () => line };
  });
  expect([await exchange(phone, desk), await exchange(desk, phone)]).toEqual([TEXT, TEXT]);
  await phone.write(papa.jid, TEXT);
  const message = String(await desk.receive());
  vi.useFakeTimers({ toFake: ['performance'] });
  sent.length = 0;
  for (let minute = 0; minute < 60; minute++) {
    // Every message of that device is damaged in another way.
    const damaged = message.replace(
      /<key [^>]*>[^<]{12}/g,
      (key) => key.slice(0, -8) + btoa(`${minute}`.padStart(6)),
    );
    const element = parseXml(damaged) as XmlElement;
    expect(await desk.manager.decryptMessage(element)).toBeNull();
    await repaired(desk);
    vi.advanceTimersByTime(MINUTE_MS);
  }
  vi.useRealTimers();
  expect(sent.filter((text) => text.includes('omkr'))).toHaveLength(6);
  expect(sent.length).toBeLessThan(20);

  const stranger = await start(mama, 'tablet');
  sent.length = 0;
  await stranger.write(papa.jid, TEXT);
  expect(await readText(desk)).toBeNull();
  expect(sent.filter((text) => text.includes('omkr'))).toEqual([]);
});
