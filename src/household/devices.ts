import { listMediaDevices } from '../media/own/devices';
import { type RoomsDevice, roomsMediaStore } from './store';

/** For those whose names the browser keeps to itself. */
const LABELS = { audioinput: 'Микрофон', audiooutput: 'Выход', videoinput: 'Камера' };

/** Puts the devices that can be chosen into the store. */
export async function refreshDevices(): Promise<void> {
  const devices = await listMediaDevices().catch(() => []);
  const ofKind = (kind: keyof typeof LABELS): RoomsDevice[] =>
    devices
      .filter((device) => device.kind === kind && device.deviceId)
      .map(({ deviceId: id, label }, index) => ({
        id,
        label: label || `${LABELS[kind]} ${index + 1}`,
      }));
  roomsMediaStore.setState({
    devices: {
      audioinput: ofKind('audioinput'),
      audiooutput: ofKind('audiooutput'),
      videoinput: ofKind('videoinput'),
    },
  });
}
