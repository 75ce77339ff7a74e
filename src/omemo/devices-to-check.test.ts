import { afterEach, expect, it } from 'vitest';
import { bytesToBase64 } from '../common/bytes';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { followRefusals, showPublishedDevices } from './devices-to-check';
import { deviceTrust } from './trust';

const KEY = bytesToBase64(new Uint8Array(33).fill(5));
const MAMA = bareJid('mama@household.test');

afterEach(() => {
  showPublishedDevices(MAMA, null);
  useSettings.getState().patch({ omemoDeviceTrust: {} });
});

it.each([
  ['the user refuses', () => deviceTrust.setDeviceTrust(MAMA, 2, 'untrusted')],
  ['its owner takes off the list', () => deviceTrust.sendDeviceAway(MAMA, 2)],
])('notices a device that %s, and none that is new or was out before', (_, keepOut) => {
  deviceTrust.pinPeerIdentity(MAMA, 2, KEY);
  deviceTrust.setDeviceTrust(MAMA, 3, 'untrusted');
  showPublishedDevices(MAMA, [1, 2, 3]);
  const hasNewRefusal = followRefusals(MAMA);
  // Only now it shows that the first one is new.
  deviceTrust.recordRosterBaseline(MAMA, [1, 2, 3]);
  showPublishedDevices(MAMA, [1, 2, 3, 4]);
  expect(hasNewRefusal()).toBe(false);
  keepOut();
  showPublishedDevices(MAMA, [1, 3]);
  expect(hasNewRefusal()).toBe(true);
});
