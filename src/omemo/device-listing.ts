import type { BareJid } from '../common/jid';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import type { Bundles } from './bundles';
import type { DeviceLists } from './device-lists';
import { fingerprintFromPubB64 } from './fingerprint';
import type { Login, Surroundings } from './login';
import { omemoPlan } from './plan';
import type { Publication } from './publication';

/** A published device, as people look at it. */
export interface DeviceEntry {
  deviceId: number;
  /** "" when the device shows no keys, or other ones than before. */
  fingerprint: string;
}

export type DeviceListing = ReturnType<typeof createDeviceListing>;

/** The devices of people for the user's eyes, and the account's own list for the user's hand. */
export function createDeviceListing(
  login: Login,
  { trust }: Pick<Surroundings, 'trust'>,
  parts: { lists: DeviceLists; bundles: Bundles; publication: Publication },
) {
  const { lists, bundles, publication } = parts;

  /** The published devices but this one, as the server has them now. */
  async function readList(jid: BareJid): Promise<number[]> {
    const { client } = login.captureOperation();
    const { ids, isRead } = await lists.fetchDeviceList(jid, { fresh: true });
    if (!client || !isRead) throw new Failure('devices_unread');
    return ids.filter((id) => jid !== login.account || id !== login.deviceId);
  }

  async function takeOff(deviceIds: readonly number[], reason: string): Promise<void> {
    const options = { provenDead: deviceIds };
    if (!(await publication.publishOwnDeviceList([], reason, options)))
      throw new Failure('devices_unread');
    appLog.info('omemo', 'own devices taken off the list', { deviceIds });
  }

  return {
    async list(owner: BareJid): Promise<DeviceEntry[]> {
      const ids = await readList(owner);
      return Promise.all(
        ids.map(async (deviceId) => {
          const bundle = await bundles.fetchBundle(owner, deviceId);
          return { deviceId, fingerprint: fingerprintFromPubB64(bundle?.identityKey ?? '') };
        }),
      );
    },

    /** Nobody writes to the device any more. One that is still in use puts itself back. */
    async remove(deviceId: number): Promise<void> {
      if (deviceId === login.deviceId) throw new Failure('this_device_stays');
      // It may be stolen, and the line may break at this moment: that nobody trusts it mustn't wait for the list.
      trust.sendDeviceAway(login.account, deviceId);
      void runSteps(omemoPlan.deviceSentAway, deviceId);
      await takeOff([deviceId], 'удалить устройство вручную');
    },

    /** Leaves only this device, and answers which ones went. */
    async removeOthers(): Promise<number[]> {
      const removed = await readList(login.account);
      if (removed.length > 0) await takeOff(removed, 'purge (кнопка)');
      for (const deviceId of removed) trust.treatAsNew(login.account, deviceId);
      return removed;
    },
  };
}
