import { listMediaDevices } from '../media/own/devices';
import { type RoomsDevice, type RoomsDevices, roomsMediaStore } from './store';

/** For those whose names the browser keeps to itself. */
const LABELS = { audioinput: 'Микрофон', audiooutput: 'Выход', videoinput: 'Камера' };

export async function refreshDevices(): Promise<void> {
  roomsMediaStore.setState({ devices: await listRoomDevices() });
}

export async function listRoomDevices(): Promise<RoomsDevices> {
  const devices = await listMediaDevices().catch(() => []);
  const ofKind = (kind: keyof typeof LABELS): RoomsDevice[] =>
    devices
      .filter((device) => device.kind === kind && device.deviceId)
      .map(({ deviceId: id, label }, index) => ({
        id,
        label: label || `${LABELS[kind]} ${index + 1}`,
      }));
  return {
    audioinput: ofKind('audioinput'),
    audiooutput: ofKind('audiooutput'),
    videoinput: ofKind('videoinput'),
  };
}
