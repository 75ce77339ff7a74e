import { afterEach, expect, it, vi } from 'vitest';
import { parseXml, type XmlElement, xml } from '../chats/stanza';
import { base64ToBytes, bytesToBase64 } from '../common/bytes';
import { type BareJid, bareJid } from '../common/jid';
import type { XmppClient } from '../session/client';
import { connectPeer, householdAccounts, sharedServer, type TestAccount } from '../session/testing';
import { BACKUP_GATE_TIMEOUT_MS, resolveBackupGate, useBackupGate } from './backup-gate';
import { omemoPlan } from './plan';
import {
  bundlePublication,
  bundleQuery,
  deviceListPublication,
  deviceListQuery,
  type KeyPublication,
  publishRequest,
  readDeviceList,
} from './published-keys';
import { saveRoomRecipients } from './room-recipients';
import { approve, startDevice, type TestDevice } from './testing/devices';
import { installHostStore, loseKeyCopy, removeHostStore } from './testing/host-store';
import { createWorkerClient } from './worker-client';

const LIMIT = { timeout: 30_000 };
const TEXT = 'Ужин в семь';
const ROOM = bareJid('family@groups.household.test');
const GHOST = 4242;

const devices: TestDevice[] = [];
afterEach(async () => {
  vi.useRealTimers();
  await Promise.all(devices.splice(0).map((device) => device.stop()));
  removeHostStore();
});

type Plant = Parameters<typeof startDevice>[2];

async function start(account: TestAccount, name: string, plant?: Plant) {
  const device = await startDevice(account, name, plant);
  devices.push(device);
  return device;
}

async function startCouple(plant?: Plant) {
  const { mama, papa } = await householdAccounts();
  return { phone: await start(mama, 'phone', plant), desk: await start(papa, 'desk') };
}

const publish = ({ client }: Pick<TestDevice, 'client'>, keys: KeyPublication) =>
  client.iqCaller.request(publishRequest(keys, { isOpen: false }));

const publishedDevices = async ({ account, client }: TestDevice) =>
  readDeviceList(await client.iqCaller.request(deviceListQuery(account.jid)));

it('lets people read each other on all their devices, also after a restart', async () => {
  const { mama, papa } = await householdAccounts();
  const link = await (await sharedServer()).openLink({ record: true });
  const phone = await start({ ...mama, wsUrl: link.wsUrl }, 'phone');
  const desk = await start(papa, 'desk');
  await phone.write(papa.jid, 'Купила второй телефон');
  expect(await desk.read()).toBe('Купила второй телефон');
  // What the family has to do: each device that was there looks once at each new one.
  const laptop = await start(mama, 'laptop');
  await approve(laptop, phone, desk);
  const tablet = await start({ ...papa, wsUrl: link.wsUrl }, 'tablet');
  await approve(tablet, phone, desk, laptop);

  await phone.write(papa.jid, TEXT);
  const first = await desk.receive();
  expect(await desk.manager.decryptMessage(first)).toBe(TEXT);
  for (const reader of [tablet, laptop]) expect(await reader.read()).toBe(TEXT);
  await tablet.write(mama.jid, 'Иду');
  for (const reader of [phone, laptop, desk]) expect(await reader.read()).toBe('Иду');

  await desk.stop();
  const restarted = await start(papa, 'desk');
  expect(restarted.deviceId).toBe(desk.deviceId);
  expect(await restarted.manager.decryptMessage(first)).toBe(TEXT);
  await laptop.write(papa.jid, 'Хлеб купи');
  for (const reader of [restarted, tablet, phone]) expect(await reader.read()).toBe('Хлеб купи');

  const heard = (await link.heard()).map(({ text }) => text).join('\n');
  expect(heard).toContain('eu.siacs.conversations.axolotl');
  for (const word of ['Ужин', 'Иду', 'Хлеб']) expect(heard).not.toContain(word);
});

it('opens a message only as it was sealed, and only with the keys its sender has had', async () => {
  const { phone, desk } = await startCouple();
  const [mama, papa] = [phone.account.jid, desk.account.jid];
  await phone.write(papa, TEXT);
  const message = await desk.receive();
  expect(await desk.manager.decryptMessage(withOtherPayload(message))).toBeNull();
  // The archive may bring a second copy while the first one is being opened.
  const copies = [message, parse(String(message))];
  const texts = await Promise.all(copies.map((copy) => desk.manager.decryptMessage(copy)));
  expect(texts).toEqual([TEXT, TEXT]);
  // Whoever proves nothing leaves nothing behind, however many devices he makes up.
  const unproven = parse(String(message));
  unproven.attrs.from = 'nobody@household.test/x';
  expect(await desk.manager.decryptMessage(unproven)).toBeNull();
  expect(desk.trust.storedDeviceTrust(bareJid('nobody@household.test'), phone.deviceId)).toBeNull();

  const pinned = () => phone.keys.workerGetPinnedIdentity(mama, papa, desk.deviceId);
  const before = await pinned();
  const forger = await createWorkerClient().workerGetPublicBundle('forger@household.test');
  await publish(desk, bundlePublication({ ...forger, deviceId: desk.deviceId }));
  await phone.keys.workerRemoveSession(mama, papa, desk.deviceId);
  await expect(phone.write(papa, TEXT)).rejects.toThrow('Ключ устройства изменился');
  expect(await pinned()).toBe(before);
  expect(phone.manager.getLastEncryptReason()).toBe('no_session');
});

it('lets nobody speak for a device that had no keys when its owner was met', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  const desk = await start(papa, 'desk');
  await publish(desk, deviceListPublication([desk.deviceId, GHOST]));
  const phone = await start(mama, 'phone');
  const forger = await start(stranger, 'forger');
  for (const text of ['Привет', 'Ты где?']) await phone.write(papa.jid, text);
  await desk.write(mama.jid, TEXT);
  expect(await phone.read()).toBe(TEXT);

  await forger.write(mama.jid, 'Займи 5000');
  const forged = parse(String(await phone.receive()).replace(/sid="\d+"/, `sid="${GHOST}"`));
  forged.attrs.from = `${papa.jid}/desk`;
  expect(await phone.manager.decryptMessage(forged)).toBeNull();
  expect(phone.manager.getDecryptLock(forged)).toBe('new_device');
});

it('opens a message as often as it comes, but no old one that is passed off as new', async () => {
  let papa = bareJid('');
  const { phone, desk } = await startCouple(() => ({ resolveMucOccupantJid: () => papa }));
  const mama = phone.account.jid;
  papa = desk.account.jid;
  saveRoomRecipients(papa, ROOM, [mama]);
  await desk.write(mama, TEXT);
  const options = { members: [mama], messageId: 'm1' };
  const sealed = (await desk.manager.encryptMessage(ROOM, TEXT, options)) ?? [];
  const direct = await phone.receive();
  const inRoom = { type: 'groupchat', from: `${ROOM}/Папа`, id: 'm1' };

  for (const message of [direct, xml('message', inRoom, sealed)]) {
    const [renamed, nameless] = [parse(String(message)), parse(String(message))];
    renamed.attrs.id = 'later';
    delete nameless.attrs.id;
    // Side by side, so that the others find no kept key at first.
    const copies = [message, renamed, nameless].map((copy) => phone.manager.decryptMessage(copy));
    expect(await Promise.all(copies)).toEqual([TEXT, '', '']);
    expect(await phone.manager.decryptMessage(renamed)).toBe('');
    expect(await phone.manager.decryptMessage(parse(String(message)))).toBe(TEXT);
  }
  // The device that wrote it gets copies, too.
  expect(await desk.manager.decryptMessage(direct)).toBe(TEXT);
  direct.attrs.id = 'later';
  expect(await desk.manager.decryptMessage(direct)).toBe('');
});

it('opens of a lost device only what it wrote before, and nothing that it has prepared', async () => {
  const { phone, desk } = await startCouple();
  const { jid } = desk.account;
  const write = async (text: string) => {
    await phone.write(jid, text);
    return desk.receive();
  };
  const [first, late] = [await write(TEXT), await write('Займи 5000')];
  const prepared = await write('Жду денег');
  const { decryptMessage } = desk.manager;
  expect(await decryptMessage(first)).toBe(TEXT);
  await decryptMessage(prepared, { isControl: true, isOfMoment: true });
  const stamp = Date.now();
  desk.trust.sendDeviceAway(phone.account.jid, phone.deviceId, stamp + 1);
  expect(await decryptMessage(late, { stamp, isTimeClaimed: true })).toBeNull();
  expect(await decryptMessage(late, { stamp: stamp + 1 })).toBeNull();
  expect(await decryptMessage(late, { stamp })).toBe('Займи 5000');
  const sealed = prepared.getChildElements().filter((child) => child.is('encrypted'));
  const nameless = xml('message', { from: prepared.attrs.from, to: jid }, xml('encrypted'), sealed);
  expect(await decryptMessage(nameless, { stamp: stamp + 1 })).toBe('');
});

it('lets no server pass for this very device, for which every message is sealed too', async () => {
  const { mama, papa } = await householdAccounts();
  const desk = await start(papa, 'desk');
  const phone = await start(mama, 'phone', (client) => {
    const isOwnBundle = (iq: XmlElement) =>
      iq.attrs.to === mama.jid && String(iq).includes('.bundles:');
    const otherKeys = () => bundleQuery(papa.jid, desk.deviceId);
    return makeLine(client, (iq, limitMs) =>
      client.iqCaller.request(isOwnBundle(iq) ? otherKeys() : iq, limitMs),
    );
  });
  const forged = await writeAs(phone, desk, phone);
  expect(await phone.manager.decryptMessage(forged)).toBeNull();

  await phone.write(papa.jid, TEXT);
  const sealedFor = await phone.keys.workerGetPinnedIdentity(mama.jid, mama.jid, phone.deviceId);
  const { identityKeyB64 } = await phone.keys.workerGetPublicBundle(mama.jid);
  expect(sealedFor).toBe(identityKeyB64);
});

it('talks to a device only with the key that people have compared', async () => {
  const { phone, desk } = await startCouple();
  const { stranger } = await householdAccounts();
  const forger = await start(stranger, 'forger');
  const mama = phone.account.jid;
  await desk.manager.listContactDevices(mama);
  expect(await desk.manager.decryptMessage(await writeAs(phone, forger, desk))).toBeNull();

  await desk.manager.listContactDevices(mama);
  desk.trust.setDeviceTrust(mama, phone.deviceId, 'verified');
  await desk.write(mama, TEXT);
  expect(await phone.read()).toBe(TEXT);
});

it('exchanges nothing with a new device of a contact until its fingerprint is compared', async () => {
  const { phone, desk } = await startCouple();
  await phone.write(desk.account.jid, TEXT);
  expect(await desk.read()).toBe(TEXT);
  const tablet = await start(desk.account, 'tablet');
  await tablet.write(phone.account.jid, 'Это я');
  const message = await phone.receive();
  expect(await phone.manager.decryptMessage(message)).toBeNull();
  expect(phone.manager.getDecryptFailHint(desk.account.jid)).toMatch(/^device-approval: Новое/);
  await phone.write(desk.account.jid, 'Кто это?');
  expect(await tablet.read()).toBeNull();

  await approve(tablet, phone);
  expect(await phone.manager.decryptMessage(message)).toBe('Это я');
  await phone.write(desk.account.jid, 'Узнала');
  expect(await tablet.read()).toBe('Узнала');
});

it('reads every device that somebody had at the first message, and shows one that comes later', async () => {
  const { papa, stranger } = await householdAccounts();
  const desk = await start(papa, 'desk');
  const tablet = await start(papa, 'tablet');
  // Nobody tells her of his devices.
  const showDevices = vi.fn();
  const phone = await start(stranger, 'phone', () => ({ showDevices }));
  const messages: XmlElement[] = [];
  for (const device of [desk, tablet]) {
    await device.write(phone.account.jid, TEXT);
    messages.push(await phone.receive());
    await device.stop();
  }
  for (const message of messages) expect(await phone.manager.decryptMessage(message)).toBe(TEXT);

  const laptop = await start(papa, 'laptop');
  await laptop.write(phone.account.jid, TEXT);
  expect(await phone.read()).toBeNull();
  const all = expect.arrayContaining([laptop.deviceId]);
  await vi.waitFor(() => expect(showDevices).toHaveBeenLastCalledWith(papa.jid, all));
});

it('believes device lists only of people whom it follows', async () => {
  const { mama } = await householdAccounts();
  const phone = await start(mama, 'phone', () => ({ follows: (jid) => jid.startsWith('papa') }));
  const tell = (from: BareJid) => {
    const list = `<list xmlns="eu.siacs.conversations.axolotl"><device id="${GHOST}"/></list>`;
    const items = `<items node="eu.siacs.conversations.axolotl.devicelist"><item>${list}</item></items>`;
    const event = `<event xmlns="http://jabber.org/protocol/pubsub#event">${items}</event>`;
    phone.manager.handlePubsubEvent(parse(`<message from="${from}">${event}</message>`));
    return phone.trust.hasRosterBaseline(from);
  };
  expect([bareJid('room@groups.household.test'), bareJid('papa@else.test')].map(tell)).toEqual([
    false,
    true,
  ]);
});

it("asks for the devices of a room's readers as often as needed, whatever the room tells", async () => {
  const { papa, stranger: olya } = await householdAccounts();
  const desk = await start(olya, 'desk');
  const [asked, showDevices] = [vi.fn(), vi.fn()];
  const phone = await start(papa, 'phone', (client) => {
    const line = makeLine(client, (iq, limitMs) => {
      const { to } = iq.attrs;
      if (to && to !== papa.jid && String(iq).includes('devicelist')) asked(to);
      return client.iqCaller.request(iq, limitMs);
    });
    return { ...line, showDevices, follows: () => false };
  });
  saveRoomRecipients(papa.jid, ROOM, [olya.jid]);
  const members = [olya.jid, bareJid('nobody@household.test')];
  await Promise.all([1, 2, 3].map(() => phone.manager.noteRoomMembers(ROOM, members)));
  expect(asked.mock.calls).toEqual([[olya.jid]]);

  await desk.write(papa.jid, TEXT);
  const message = await phone.receive();
  for (let device = 1; device <= 20; device++) {
    const madeUp = parse(String(message).replace(/ sid="\d+"/, ` sid="${device}"`));
    expect(await phone.manager.decryptMessage(madeUp)).toBeNull();
    for (const member of members) phone.manager.noteRoomArrival(ROOM, member);
  }
  const laptop = await start(olya, 'laptop');
  phone.manager.noteRoomArrival(ROOM, olya.jid);
  const both = [desk.deviceId, laptop.deviceId].sort();
  const shown = () => [...(showDevices.mock.lastCall?.[1] ?? [])].sort();
  await vi.waitFor(() => expect(shown()).toEqual(both), LIMIT);
  expect(asked.mock.calls.length).toBeLessThan(6);
  expect(new Set(asked.mock.calls.flat())).toEqual(new Set([olya.jid]));
});

it('survives trouble with the line and the disk in the middle of a message', async () => {
  const host = installHostStore();
  let connection = 1;
  const sessionGuard = () => {
    const takenIn = connection;
    return { current: () => takenIn === connection, sameAccount: () => true };
  };
  const { phone, desk } = await startCouple(() => ({ sessionGuard }));
  await phone.write(desk.account.jid, TEXT);
  host.failures = 1;
  expect(await desk.read()).toBe(TEXT);

  const sealing = phone.manager.encryptMessage(desk.account.jid, 'Не отправится');
  connection++;
  expect(await sealing).toBeNull();
  await desk.write(phone.account.jid, 'Слышу');
  const opening = phone.read();
  connection++;
  expect(await opening).toBe('Слышу');
  await desk.write(phone.account.jid, 'Поздно');
  const late = phone.manager.decryptMessage(await phone.receive());
  void phone.manager.forgetLogin();
  await expect(late).rejects.toMatchObject({ name: 'OmemoReceiveCancelled' });
});

it('names the disk when it has no room for the keys, with a session or without', async () => {
  const host = installHostStore();
  const { phone, desk } = await startCouple();
  for (const text of ['Первое', 'Второе']) {
    host.failures = Number.POSITIVE_INFINITY;
    expect(await phone.manager.encryptMessage(desk.account.jid, text)).toBeNull();
    const reason = 'Не удалось сохранить ключи. Проверьте, есть ли место на диске.';
    expect(phone.manager.getLastEncryptError()).toBe(reason);
    host.failures = 0;
    await phone.write(desk.account.jid, text);
    expect(await desk.read()).toBe(text);
  }

  // Nor is anybody asked to send again what only waits for the disk.
  const openKeyless = vi.fn();
  omemoPlan.keysReady = [openKeyless];
  await desk.write(phone.account.jid, TEXT);
  const message = await phone.receive();
  host.failures = Number.POSITIVE_INFINITY;
  expect(await phone.manager.decryptMessage(message)).toBeNull();
  expect(phone.manager.getDecryptLock(message)).toBe('no_keys');
  host.failures = 0;
  await vi.waitFor(() => expect(openKeyless).toHaveBeenCalled(), LIMIT);
  expect(await phone.manager.decryptMessage(message)).toBe(TEXT);
});

it.each([
  ['the server', true],
  ['only a room', false],
])('sends what waits as soon as %s tells of the reader’s first device', async (_, isFollowed) => {
  const sendWaiting = vi.fn();
  omemoPlan.readerAppeared = [sendWaiting];
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone', () => ({ follows: () => isFollowed }));
  await expect(phone.write(papa.jid, TEXT)).rejects.toThrow('нет устройств');
  expect(phone.manager.getLastEncryptReason()).toBe('no_devices');
  const desk = await start(papa, 'desk');
  if (!isFollowed) {
    expect(sendWaiting).not.toHaveBeenCalled();
    saveRoomRecipients(mama.jid, ROOM, [papa.jid]);
    phone.manager.noteRoomArrival(ROOM, papa.jid);
  }
  await vi.waitFor(() => expect(sendWaiting).toHaveBeenCalledOnce());
  await phone.write(papa.jid, TEXT);
  expect(await desk.read()).toBe(TEXT);
});

it('writes to a room only what every approved member can read', async () => {
  const { mama, papa, stranger: olya } = await householdAccounts();
  const nicks = new Map([['papa', papa.jid]]);
  const resolveMucOccupantJid = (_room: string, nick: string) => nicks.get(nick) ?? null;
  const phone = await start(mama, 'phone', () => ({ resolveMucOccupantJid }));
  const tablet = await start(olya, 'tablet', () => ({ resolveMucOccupantJid }));
  const desk = await start(papa, 'desk');
  const members = [mama.jid, olya.jid, papa.jid];
  const seal = () => desk.manager.encryptMessage(ROOM, TEXT, { members });

  saveRoomRecipients(papa.jid, ROOM, [mama.jid]);
  expect(await seal()).toBeNull();
  expect(desk.manager.getLastEncryptReason()).toBe('no_trusted');
  saveRoomRecipients(papa.jid, ROOM, members);
  // Another client has published for contacts only, and Папа is none of hers.
  await showToContactsOnly(tablet);
  expect(await seal()).toBeNull();
  expect(desk.manager.getLastEncryptError()).toContain('Список устройств участника');

  await tablet.stop();
  const restarted = await start(olya, 'tablet', () => ({ resolveMucOccupantJid }));
  const sealed = (await seal()) ?? [];
  const message = xml('message', { type: 'groupchat', from: `${ROOM}/papa`, id: 'm1' }, sealed);
  for (const { manager } of [phone, restarted]) {
    expect(await manager.decryptMessage(message)).toBe(TEXT);
  }

  // One of them can hold it up, and the others have to know who does.
  await phone.stop();
  const client = await connectPeer(mama);
  await publish({ client }, deviceListPublication([GHOST]));
  await vi.waitFor(async () => expect(await seal()).toBeNull(), LIMIT);
  expect(desk.manager.getLastEncryptError()).toContain(`Ждём: ${mama.user}`);
  await client.stop();
});

it('holds a room message until somebody tells who stands behind the nick', async () => {
  const nicks = new Map<string, BareJid>();
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  const desk = await start(papa, 'desk', () => ({
    resolveMucOccupantJid: (_room, nick) => nicks.get(nick) ?? null,
  }));
  saveRoomRecipients(mama.jid, ROOM, [papa.jid]);
  const sealed = await phone.manager.encryptMessage(ROOM, TEXT, { members: [papa.jid] });
  const message = xml('message', { type: 'groupchat', from: `${ROOM}/Мама`, id: 'm1' }, sealed);
  const texts: unknown[] = [];
  omemoPlan.senderNamed = [
    async (held) => void texts.push(await desk.manager.decryptMessage(held)),
  ];
  expect(await desk.manager.decryptMessage(message)).toBeNull();
  await desk.manager.retryPendingMucDecrypt();
  nicks.set('Мама', mama.jid);
  await desk.manager.retryPendingMucDecrypt();
  await desk.manager.retryPendingMucDecrypt();
  expect(texts).toEqual([TEXT]);
});

it('stays on the list of its account, and takes only dead devices off it', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  await publish(phone, deviceListPublication([GHOST]));
  const isListed = (...ids: number[]) =>
    vi.waitFor(async () => expect(await publishedDevices(phone)).toEqual(ids), { timeout: 20_000 });
  await isListed(GHOST, phone.deviceId);
  await phone.manager.forceAnnounce();
  await isListed(GHOST, phone.deviceId);

  // One device that can't be written to stops nobody.
  const desk = await start(papa, 'desk');
  await desk.write(mama.jid, TEXT);
  expect(await phone.read()).toBe(TEXT);
  await isListed(phone.deviceId);

  // Taken off once more soon after, it comes back a little later.
  const tablet = await start(mama, 'tablet');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  expect(await tablet.manager.purgeOtherOwnDevices()).toEqual([phone.deviceId]);
  await expect
    .poll(() => {
      vi.advanceTimersByTime(1_000);
      return publishedDevices(phone);
    })
    .toContain(phone.deviceId);
});

it('soon offers new one-time keys in place of those that first messages used up', async () => {
  const { phone, desk } = await startCouple();
  const offered = async () => {
    const query = bundleQuery(desk.account.jid, desk.deviceId);
    return String(await phone.client.iqCaller.request(query)).match(/preKeyId="\d+"/gi);
  };
  // Every start publishes twice, which is not what this is about.
  await new Promise((resolve) => setTimeout(resolve, 3_500));
  const before = await offered();
  await phone.write(desk.account.jid, TEXT);
  expect(await desk.read()).toBe(TEXT);
  await vi.waitFor(
    async () => {
      const now = await offered();
      expect(now).toHaveLength(before?.length ?? 0);
      expect(now).not.toEqual(before);
    },
    { timeout: 20_000, interval: 500 },
  );
});

it('starts again by itself, and lets messages wait for the keys meanwhile', async () => {
  let failures = 0;
  const showProblem = vi.fn();
  const { phone, desk } = await startCouple((client) => ({
    ...withoutAnswer(client, (iq) => iq.attrs.type === 'set' && failures-- > 0),
    showProblem,
  }));
  await phone.manager.forgetLogin();
  await desk.write(phone.account.jid, TEXT);
  const message = await phone.receive();

  failures = 1;
  const starting = phone.manager.init(phone.account.jid);
  const opening = phone.manager.decryptMessage(message);
  await expect(starting).rejects.toThrow();
  expect(await opening).toBe(TEXT);
  expect(showProblem).toHaveBeenLastCalledWith(expect.stringContaining('Не удалось открыть'));
  await vi.waitFor(() => expect(phone.manager.canEncrypt()).toBe(true), { timeout: 20_000 });
  expect(showProblem).toHaveBeenLastCalledWith(null);
});

it('goes on after one side has come back with old keys, as from a backup', async () => {
  const host = installHostStore();
  const { phone, desk } = await startCouple();
  const exchange = async (from: TestDevice, to: TestDevice) => {
    await from.write(to.account.jid, TEXT);
    return to.read();
  };
  await exchange(phone, desk);
  await exchange(desk, phone);
  const backup = new Map(host.files);
  for (const [from, to] of [
    [phone, desk],
    [desk, phone],
    [phone, desk],
  ] as const) {
    expect(await exchange(from, to)).toBe(TEXT);
  }
  await phone.manager.forgetLogin();
  const name = `${phone.account.jid}#phone`;
  host.files.set(name, backup.get(name) ?? {});
  await phone.manager.init(phone.account.jid);

  expect(await exchange(phone, desk)).toBeNull();
  await vi.waitFor(async () => expect(await exchange(desk, phone)).toBe(TEXT));
  expect(await exchange(phone, desk)).toBe(TEXT);
});

it('begins anew before it writes, once an archive shows that its own keys are old', async () => {
  const host = installHostStore();
  const { phone, desk } = await startCouple();
  const { jid } = phone.account;
  const name = `${jid}#phone`;
  const write = async (text: string) => {
    const sealed = await phone.manager.encryptMessage(desk.account.jid, text);
    const message = xml('message', { type: 'chat', from: jid, to: desk.account.jid }, sealed ?? []);
    await phone.client.send(message);
    return message;
  };
  await write(TEXT);
  expect(await desk.read()).toBe(TEXT);
  await desk.write(jid, TEXT);
  expect(await phone.read()).toBe(TEXT);
  const backup = structuredClone(host.files.get(name) ?? {});
  const lost = await write('Завтра');
  expect(await desk.read()).toBe('Завтра');
  expect(await phone.manager.decryptMessage(lost, { stamp: Date.now() })).toBe('Завтра');

  await phone.manager.forgetLogin();
  host.files.set(name, backup);
  await phone.manager.init(jid);
  await phone.manager.decryptMessage(lost, { stamp: Date.now() });
  expect(phone.manager.isReady()).toBe(false);
  await vi.waitFor(() => expect(phone.manager.isReady()).toBe(true), { timeout: 30_000 });
  await write('Я снова тут');
  const read = async (): Promise<string> => (await desk.read()) || read();
  expect(await read()).toBe('Я снова тут');
});

it('tells of another device with the same keys, and never of its own messages', async () => {
  const host = installHostStore();
  const showProblem = vi.fn();
  const { phone, desk } = await startCouple(() => ({ showProblem }));
  const { jid } = phone.account;
  await phone.write(desk.account.jid, TEXT);
  await desk.read();
  host.files.set(`${jid}#old`, structuredClone(host.files.get(`${jid}#phone`)) ?? {});
  const old = await start(phone.account, 'old');
  expect(old.deviceId).toBe(phone.deviceId);
  await phone.manager.repairPeer(desk.account.jid);
  expect(showProblem).not.toHaveBeenCalled();

  await old.write(desk.account.jid, 'Я снова тут');
  await phone.read();
  expect(showProblem).toHaveBeenCalledWith(expect.stringContaining('на старом'));
});

it('takes the keys over from another tab once that is closed and somebody looks here', async () => {
  const showProblem = vi.fn();
  const { phone, desk } = await startCouple(() => ({ showProblem }));
  const { manager, account } = phone;
  const otherTab = createWorkerClient();
  await manager.forgetLogin();
  await otherTab.workerGetFingerprint(`${account.jid}#phone`);
  await expect(manager.init(account.jid)).rejects.toThrow();
  expect(showProblem).toHaveBeenLastCalledWith(expect.stringContaining('в другой вкладке'));
  window.dispatchEvent(new Event('focus'));
  await otherTab.resetWorker();
  await vi.waitFor(() => expect(manager.canEncrypt()).toBe(true), { timeout: 20_000 });
  expect(showProblem).toHaveBeenLastCalledWith(null);
  await desk.write(account.jid, TEXT);
  expect(await phone.read()).toBe(TEXT);
});

it('waits for keys that can not be read, and goes on without when the user gives them up', async () => {
  const host = installHostStore();
  const showProblem = vi.fn();
  const { phone, desk } = await startCouple(() => ({ showProblem }));
  const { manager, account, deviceId } = phone;
  await desk.write(account.jid, TEXT);
  const message = await phone.receive();
  const gate = () => useBackupGate.getState().gate;
  const startsAgain = () => vi.waitFor(() => expect(manager.canEncrypt()).toBe(true), LIMIT);
  const isAsked = () => vi.waitFor(() => expect(gate()?.isUnreadable).toBe(true), LIMIT);

  await manager.forgetLogin();
  await loseKeyCopy(`${account.jid}#phone`);
  host.refusal = 'EBUSY: resource busy or locked';
  await expect(manager.init(account.jid)).rejects.toThrow('needs recovery');
  expect(showProblem).toHaveBeenLastCalledWith(expect.stringContaining('Не удалось открыть'));
  // Nobody waits for ever to see at least that something has come.
  expect(await manager.decryptMessage(message)).toBeNull();
  expect(gate()).toBeNull();
  host.refusal = 'OMEMO_STORE_INVALID: malformed snapshot JSON';
  await isAsked();
  host.refusal = null;
  await startsAgain();
  expect(gate()).toBeNull();
  expect(showProblem).toHaveBeenLastCalledWith(null);
  expect(manager.getDeviceId()).toBe(deviceId);
  expect(await manager.decryptMessage(message)).toBe(TEXT);

  // While they are in use, the page has a copy that is as new.
  host.refusal = 'OMEMO_STORE_INVALID: malformed snapshot JSON';
  await vi.waitFor(async () => {
    expect(await manager.encryptMessage(desk.account.jid, TEXT)).not.toBeNull();
  }, LIMIT);
  expect(manager.getDeviceId()).toBe(deviceId);

  await manager.forgetLogin();
  await loseKeyCopy(`${account.jid}#phone`);
  host.refusal = 'OMEMO_STORE_INVALID: malformed snapshot JSON';
  manager.init(account.jid).catch(() => {});
  await isAsked();
  resolveBackupGate('new');
  await startsAgain();
  expect(manager.getDeviceId()).not.toBe(deviceId);
});

it('takes a late answer to the question where the keys come from', async () => {
  const { phone } = await startCouple();
  const { stranger } = await householdAccounts();
  const { manager } = phone;
  // From the question on, time passes as the test says.
  const isAsked = new Promise<void>((resolve) => {
    const stop = useBackupGate.subscribe(() => {
      stop();
      vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
      resolve();
    });
  });
  const outcome = expect(manager.init(stranger.jid)).rejects.toThrow('Не выбрано');
  await isAsked;
  vi.advanceTimersByTime(BACKUP_GATE_TIMEOUT_MS);
  await outcome;
  vi.useRealTimers();
  expect(useBackupGate.getState().gate).not.toBeNull();
  resolveBackupGate('new');
  await vi.waitFor(() => expect(manager.isReady()).toBe(true), { timeout: 20_000 });
});

/** A line on which the server never answers some requests. */
function withoutAnswer(client: XmppClient, isLost: (iq: XmlElement) => boolean) {
  return makeLine(client, async (iq, limitMs) => {
    if (isLost(iq)) throw new Error('Сервер не отвечает');
    return client.iqCaller.request(iq, limitMs);
  });
}

function makeLine(client: XmppClient, request: XmppClient['iqCaller']['request']) {
  const line: XmppClient = { ...client, iqCaller: { request } };
  return { getXmpp: () => line };
}

/** What the forger writes to the reader, in the name of the victim's device. */
async function writeAs(victim: TestDevice, forger: TestDevice, { account: reader }: TestDevice) {
  const sealed = await forger.manager.encryptMessage(reader.jid, 'Это я');
  const { jid: from } = victim.account;
  const message = parse(String(xml('message', { type: 'chat', from, to: reader.jid }, sealed)));
  const header = message.getChild('encrypted')?.getChild('header');
  if (header) header.attrs.sid = String(victim.deviceId);
  return message;
}

async function showToContactsOnly({ client, deviceId }: TestDevice): Promise<void> {
  const omemo = 'eu.siacs.conversations.axolotl';
  for (const node of [`${omemo}.devicelist`, `${omemo}.bundles:${deviceId}`]) {
    const request = `<iq type="set"><pubsub xmlns="http://jabber.org/protocol/pubsub#owner">
      <configure node="${node}"><x xmlns="jabber:x:data" type="submit">
        <field var="FORM_TYPE"><value>http://jabber.org/protocol/pubsub#node_config</value></field>
        <field var="pubsub#access_model"><value>presence</value></field>
      </x></configure></pubsub></iq>`;
    await client.iqCaller.request(parse(request));
  }
}

/** The same message with one other bit in its text. */
function withOtherPayload(message: XmlElement): XmlElement {
  const copy = parse(String(message));
  const payload = copy.getChild('encrypted')?.getChild('payload');
  const bytes = base64ToBytes(payload?.getText() ?? '');
  bytes[3] = (bytes[3] ?? 0) ^ 1;
  payload?.children.splice(0, 1, bytesToBase64(bytes));
  return copy;
}

function parse(text: string): XmlElement {
  const element = parseXml(text);
  if (!element) throw new Error('not XML');
  return element;
}
