import { afterEach, expect, it, vi } from 'vitest';
import { householdAccounts } from '../session/testing';
import {
  bundlePublication,
  deviceListPublication,
  type KeyPublication,
  publishRequest,
} from './published-keys';
import { startDevice, type TestDevice } from './testing/devices';
import { createWorkerClient } from './worker-client';

let phone: TestDevice;
afterEach(() => phone.stop());

it('finds what others see wrong of this device, puts it right, and says when it can not', async () => {
  const { mama } = await householdAccounts();
  let isOnline = true;
  phone = await startDevice(mama, 'phone', (client) => ({
    getXmpp: () => (isOnline ? client : null),
  }));
  const { manager, client, deviceId } = phone;
  const publish = (keys: KeyPublication) =>
    client.iqCaller.request(publishRequest(keys, { isOpen: false }));
  const heals = () =>
    vi.waitFor(async () => expect(await manager.diagnoseAndFix()).toContain('Всё сходится'), {
      timeout: 20_000,
    });
  await heals();

  const forger = await createWorkerClient().workerGetPublicBundle('forger@household.test');
  await publish(bundlePublication({ ...forger, deviceId }));
  const report = await manager.diagnoseAndFix();
  expect(report).toMatch(/КЛЮЧ НА СЕРВЕРЕ ДРУГОЙ.*Исправлено/s);
  await heals();

  await manager.forceAnnounce();
  isOnline = false;
  expect(await manager.diagnoseAndFix()).toMatch(/✗.*✗.*не вышло: Нет связи/s);
  await expect(manager.forceAnnounce()).rejects.toThrow('Нет связи');
  isOnline = true;
  await publish(deviceListPublication([4242]));
  await heals();
});
