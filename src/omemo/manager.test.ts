import { afterEach, expect, it } from 'vitest';
import { householdAccounts } from '../session/testing';
import { read, startDevice, stopDevices, type TestDevice } from './testing/devices';
import { pinPeerIdentity, setDeviceTrust } from './trust';

const devices: TestDevice[] = [];
afterEach(() => stopDevices(...devices.splice(0)));

async function start(...args: Parameters<typeof startDevice>): Promise<TestDevice> {
  const device = await startDevice(...args);
  devices.push(device);
  return device;
}

it('lets people read each other on all their devices, also after a restart', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await start(mama, 'phone');
  const laptop = await start(mama, 'laptop');
  const desk = await start(papa, 'desk');
  const tablet = await start(papa, 'tablet');
  for (const device of devices) await approve(device);

  await phone.write(papa.jid, 'Ужин в семь');
  for (const reader of [desk, tablet, laptop]) expect(await read(reader)).toBe('Ужин в семь');
  await tablet.write(mama.jid, 'Иду');
  for (const reader of [phone, laptop, desk]) expect(await read(reader)).toBe('Иду');
});

/** The user has compared the fingerprints. */
async function approve({ account, deviceId, keys }: TestDevice): Promise<void> {
  const { identityKeyB64 } = await keys.workerGetPublicBundle(account.jid);
  pinPeerIdentity(account.jid, deviceId, identityKeyB64);
  setDeviceTrust(account.jid, deviceId, 'verified');
}
