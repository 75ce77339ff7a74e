import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { showPublishedDevices } from './devices-to-check';
import { omemoManager } from './manager';
import { movedFirstDevices, movedRefusals } from './moved-refusals';
import {
  canEncryptToDevice,
  deviceTrust,
  pinPeerIdentity,
  recordRosterBaseline,
  resolveDeviceTrust,
  setDeviceTrust,
} from './trust';

const OLD_KEY = btoa('\x05'.padEnd(33, 'a'));
const NEW_KEY = btoa('b'.repeat(32));

let people = 0;
let papa = bareJid('');

beforeEach(() => {
  papa = bareJid(`papa${++people}@household.test`);
  useSettings.getState().patch({ omemoDeviceTrust: {}, omemoBlindTrust: true });
});

describe('with blind trust', () => {
  it('trusts the devices that a contact had, and keeps out a later one until it is verified', () => {
    recordRosterBaseline(papa, [11, 12]);
    expect(resolveDeviceTrust(papa, 11)).toMatchObject({ level: 'blind', allowEncrypt: true });

    recordRosterBaseline(papa, [11, 12, 13]);
    pinPeerIdentity(papa, 13, NEW_KEY);
    const keptOut = { allowEncrypt: false, allowDecrypt: false, reason: 'new_device' };
    expect(resolveDeviceTrust(papa, 13)).toMatchObject(keptOut);
    setDeviceTrust(papa, 13, 'blind');
    expect(resolveDeviceTrust(papa, 13)).toMatchObject(keptOut);
    setDeviceTrust(papa, 13, 'verified');
    expect(resolveDeviceTrust(bareJid(`${papa.toUpperCase()}/phone`), 13)).toEqual({
      level: 'verified',
      allowEncrypt: true,
      allowDecrypt: true,
    });
  });

  it('blocks a device whose key has changed, whatever the user wishes', () => {
    expect(pinPeerIdentity(papa, 11, OLD_KEY)).toBe(true);
    setDeviceTrust(papa, 11, 'verified');
    expect(pinPeerIdentity(papa, 11, NEW_KEY)).toBe(false);
    const blocked = { allowEncrypt: false, allowDecrypt: false, reason: 'identity_changed' };
    expect(resolveDeviceTrust(papa, 11)).toMatchObject(blocked);
    expect(() => setDeviceTrust(papa, 11, 'verified')).toThrow('Ключ устройства изменился');
    expect(() => setDeviceTrust(papa, 11, 'blind')).toThrow('Ключ устройства изменился');
    setDeviceTrust(papa, 11, 'untrusted');
    expect(resolveDeviceTrust(papa, 11)).toMatchObject(blocked);
  });

  it('takes only the devices with known keys for the first ones of a contact', () => {
    pinPeerIdentity(papa, 11, OLD_KEY);
    recordRosterBaseline(papa, [11, 12]);
    expect([canEncryptToDevice(papa, 11), canEncryptToDevice(papa, 12)]).toEqual([true, false]);
  });

  it('honours an old entry until the device gets one of its own', () => {
    useSettings.getState().patch({ omemoDeviceTrust: { 11: 'untrusted', 12: 'anything' } });
    expect(canEncryptToDevice(papa, 11)).toBe(false);
    expect(resolveDeviceTrust(papa, 12).level).toBe('blind');
    expect(() => setDeviceTrust(papa, 11, 'verified')).toThrow('Сначала загрузите отпечаток');
    setDeviceTrust(papa, 11, 'blind');
    expect(useSettings.getState().omemoDeviceTrust).not.toHaveProperty('11');
    expect(canEncryptToDevice(papa, 11)).toBe(true);
  });
});

it('without blind trust reads an unknown device, but writes only to a verified one', () => {
  useSettings.getState().patch({ omemoBlindTrust: false });
  expect(resolveDeviceTrust(papa, 11)).toEqual({
    level: 'undecided',
    allowEncrypt: false,
    allowDecrypt: true,
  });
  pinPeerIdentity(papa, 11, OLD_KEY);
  expect(resolveDeviceTrust(papa, 11)).toMatchObject({ level: 'untrusted', allowDecrypt: true });
  useSettings.getState().patch({ omemoBlindTrust: true });
  expect(canEncryptToDevice(papa, 11)).toBe(false);
  setDeviceTrust(papa, 11, 'verified');
  expect(canEncryptToDevice(papa, 11)).toBe(true);
});

it('hears of lost devices from one that was sent away, until the user has compared another one', () => {
  recordRosterBaseline(papa, [11, 12]);
  for (const deviceId of [11, 12, 13]) pinPeerIdentity(papa, deviceId, OLD_KEY);
  const heard = () => [11, 12, 13].filter((id) => deviceTrust.maySendAway(papa, id));
  for (const deviceId of [11, 12, 13]) deviceTrust.sendDeviceAway(papa, deviceId);
  // The last one had never been let in.
  expect(heard()).toEqual([11, 12]);
  setDeviceTrust(papa, 11, 'verified');
  expect(heard()).toEqual([]);
  expect([11, 12].map((id) => canEncryptToDevice(papa, id))).toEqual([true, false]);
  // A first press only has it wait for a comparison, as any new one.
  expect(resolveDeviceTrust(papa, 13).reason).toBe('sent_away');
  setDeviceTrust(papa, 13, 'blind');
  expect(resolveDeviceTrust(papa, 13).reason).toBe('new_device');
});

it('knows which of the devices that are off the list were trusted until then', () => {
  recordRosterBaseline(papa, [11, 12, 13]);
  for (const deviceId of [11, 12, 13, 14]) pinPeerIdentity(papa, deviceId, OLD_KEY);
  setDeviceTrust(papa, 13, 'untrusted');
  deviceTrust.sendDeviceAway(papa, 11);
  for (const deviceId of [12, 13, 14]) deviceTrust.treatAsNew(papa, deviceId);
  expect([11, 12, 13, 14].filter((id) => deviceTrust.wasLetIn(papa, id))).toEqual([11, 12]);
});

it('has a refusal in the profile before the program can die', async () => {
  const profileSaveSettings = vi.fn(async () => ({ path: '', updatedAt: '' }));
  vi.stubGlobal('ruredazidar', {
    profileLoad: async () => ({ settings: {} }),
    profileSaveSettings,
  });
  installSubstitutes({});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  setDeviceTrust(papa, 11, 'untrusted');
  await vi.advanceTimersByTimeAsync(0);
  const omemoDeviceTrust = { [`${papa}:11`]: 'untrusted' };
  expect(profileSaveSettings).toHaveBeenCalledWith(expect.objectContaining({ omemoDeviceTrust }));
  vi.useRealTimers();
  vi.unstubAllGlobals();
  installSubstitutes({});
});

it('forgets the devices of strangers once they are many, and nothing of people it knows', () => {
  const contact = bareJid('olya@household.test');
  const talker = bareJid('boris@household.test');
  recordRosterBaseline(contact, [21, 22]);
  recordRosterBaseline(talker, [31, 32]);
  pinPeerIdentity(talker, 31, OLD_KEY);
  recordRosterBaseline(bareJid('kolya@household.test'), [41]);
  const known = { ...useSettings.getState().omemoDeviceTrust };
  const forget = () => deviceTrust.forgetStrangers((jid) => jid === contact);
  forget();
  expect(useSettings.getState().omemoDeviceTrust).toEqual(known);

  const ids = Array.from({ length: 100 }, (_, index) => index + 1);
  for (const room of ['a', 'b', 'c'])
    recordRosterBaseline(bareJid(`${room}@groups.evil.test`), ids);
  forget();
  const { 'roster:kolya@household.test:41': _stranger, ...kept } = known as Record<string, string>;
  expect(useSettings.getState().omemoDeviceTrust).toEqual(kept);
});

it('keeps out on the next computer whom the user has refused on this one, and trusts no file', async () => {
  useSession.getState().setOnline('mama@household.test/desk');
  useSession.getState().setContacts([{ jid: papa, name: 'Папа' }]);
  recordRosterBaseline(papa, [11, 16]);
  pinPeerIdentity(papa, 11, OLD_KEY);
  setDeviceTrust(papa, 11, 'untrusted');
  // One was sent away, and another waits for a comparison.
  deviceTrust.sendDeviceAway(papa, 12);
  pinPeerIdentity(papa, 13, NEW_KEY);
  // Of a third one only his list tells. A dead one has no keys, and nobody could ever compare it.
  deviceTrust.noteKeyless(papa, 16);
  showPublishedDevices(papa, [11, 13, 15, 16]);
  const moved = await movedRefusals.read();
  // The server names the devices there before the user has chosen the file.
  useSettings.getState().patch({ omemoDeviceTrust: {} });
  const listed = [11, 12, 13, 14, 15, 16];
  recordRosterBaseline(papa, listed);
  await movedRefusals.restore(moved);
  const isLetIn = (deviceId: number) => canEncryptToDevice(papa, deviceId);
  expect(listed.filter(isLetIn)).toEqual([14, 16]);
  expect(deviceTrust.isKeyless(papa, 15)).toBe(false);
  useSettings.getState().patch({ omemoDeviceTrust: {} });
  await movedRefusals.restore(moved);
  // The next computer meets him with a phone that nobody has refused, and may know its key already.
  const met = useSettings.getState().omemoDeviceTrust;
  for (const isKnown of [false, true]) {
    useSettings.getState().patch({ omemoDeviceTrust: met });
    if (isKnown) pinPeerIdentity(papa, 14, NEW_KEY);
    recordRosterBaseline(papa, listed);
    expect(listed.filter(isLetIn)).toEqual(isKnown ? [14] : [14, 16]);
    // The user is asked about those that wait, and not again about the refused one.
    const reasons = [11, 12, 13, 15].map((deviceId) => resolveDeviceTrust(papa, deviceId).reason);
    expect(reasons).toEqual([undefined, 'sent_away', 'new_device', 'new_device']);
    expect([12, 13, 15].some((deviceId) => deviceTrust.isKeyless(papa, deviceId))).toBe(false);
  }
  await movedRefusals.restore({ [`${papa}:11`]: 'verified' });
  expect(canEncryptToDevice(papa, 11)).toBe(false);
  useSession.getState().reset();
});

describe('with a file that another computer has made', () => {
  const mama = bareJid('mama@household.test');
  const olya = bareJid('olya@household.test');
  const letIn = (jid: typeof papa, ids: number[]) =>
    ids.filter((id) => canEncryptToDevice(jid, id));

  /** Papa has two devices there and a dead one, Olya none yet, and mama has a phone besides. */
  async function makeFile() {
    useSession.getState().setOnline(`${mama}/desk`);
    const contacts = [papa, olya].map((jid) => ({ jid, name: jid }));
    useSession.getState().setContacts(contacts);
    vi.spyOn(omemoManager, 'getDeviceId').mockReturnValue(1);
    recordRosterBaseline(mama, [2]);
    recordRosterBaseline(papa, [11, 12, 16]);
    pinPeerIdentity(papa, 11, OLD_KEY);
    deviceTrust.noteKeyless(papa, 16);
    const file = await movedFirstDevices.read();
    useSettings.getState().patch({ omemoDeviceTrust: {} });
    return file;
  }

  afterEach(() => {
    vi.restoreAllMocks();
    useSession.getState().reset();
  });

  it.each(['before', 'after'])(
    'has devices compared that came since, with lists heard %s',
    async (when) => {
      const file = await makeFile();
      const hearLists = () => {
        recordRosterBaseline(mama, [1, 2, 3]);
        recordRosterBaseline(papa, [11, 15, 16]);
        recordRosterBaseline(olya, [21]);
      };
      if (when === 'before') hearLists();
      await movedFirstDevices.restore(file);
      expect(resolveDeviceTrust(papa, 15).reason).toBe('new_device');
      hearLists();
      expect(letIn(mama, [1, 2, 3])).toEqual([1, 2]);
      // A file can't let in a device that papa's account doesn't name.
      expect(letIn(papa, [11, 12, 15, 16])).toEqual([11, 16]);
      expect(letIn(olya, [21, 22])).toEqual([21]);
      expect(resolveDeviceTrust(papa, 15).reason).toBe('new_device');
    },
  );

  it('passes on what it says, also before any list was heard', async () => {
    const file = await makeFile();
    const refusals = [`roster:${papa}:15`];
    await movedRefusals.restore(refusals);
    await movedFirstDevices.restore(file);
    expect(await movedRefusals.read()).toEqual(refusals);
    expect(await movedFirstDevices.read()).toEqual(file);
  });

  it('goes on trusting whom it has let in with a key, and nobody whom it keeps out', async () => {
    const file = await makeFile();
    recordRosterBaseline(papa, [11, 14, 15]);
    pinPeerIdentity(papa, 14, NEW_KEY);
    deviceTrust.sendDeviceAway(papa, 11);
    await movedFirstDevices.restore(undefined);
    expect(letIn(papa, [11, 14, 15])).toEqual([14, 15]);
    await movedFirstDevices.restore(file);
    expect(letIn(papa, [11, 14, 15])).toEqual([14]);
  });
});
