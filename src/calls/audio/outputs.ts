import { listMediaDevices, resolveMediaDevices } from '../../media/own/devices';
import { useSettings } from '../../platform/settings';
import type { NativeRoute } from './routes';

const WIRELESS = /bluetooth|airpods|headset|buds|наушн|гарнитур|hands-?free/i;
const WIRED = /wired|usb|headphone|провод/i;
/** Other names for devices that are listed themselves. */
const ALIASES = ['default', 'communications'];

export interface CallOutputs {
  available: NativeRoute[];
  /** The device to play on, by the way that leads there. */
  ids: Partial<Record<NativeRoute, string>>;
  /** Where the device of the settings is found, when the user has chosen one. */
  chosen: NativeRoute | null;
}

/** The headsets and speakers of a computer, told apart by their names. */
export async function detectOutputs(): Promise<CallOutputs> {
  const { audioOutputId } = useSettings.getState();
  const devices = (await listMediaDevices()).filter(
    ({ kind, deviceId }) => kind === 'audiooutput' && !ALIASES.includes(deviceId),
  );
  const wireless = devices.find(({ label }) => WIRELESS.test(label));
  const wired = devices.find(({ label }) => !WIRELESS.test(label) && WIRED.test(label));
  const ids = {
    ...(wireless && { bt: wireless.deviceId }),
    ...(wired && { wired: wired.deviceId }),
    speaker: (await resolveMediaDevices()).audioOutputId,
  };
  const isThere = devices.some(({ deviceId }) => deviceId === audioOutputId);
  const way = (['bt', 'wired'] as const).find((route) => ids[route] === audioOutputId);
  return {
    available: [
      ...(wireless ? ['bt' as const] : []),
      ...(wired ? ['wired' as const] : []),
      'speaker',
    ],
    ids,
    chosen: isThere ? (way ?? 'speaker') : null,
  };
}
