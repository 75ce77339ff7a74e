import { afterEach, beforeAll, expect, it } from 'vitest';
import { cdp } from 'vitest/browser';
import { openGeo, setGeoSessionSharing } from '../location/session';
import { useGeoLink } from '../location/state';
import { startDevice } from '../omemo/testing/devices';
import { householdAccounts } from '../session/testing';
import { deleteChat, leave, logIn, startClient } from './testing/client';

beforeAll(async () => {
  startClient();
  const { targetInfo } = await cdp().send('Target.getTargetInfo');
  const { browserContextId } = targetInfo;
  const permission = { name: 'geolocation' };
  await cdp().send('Browser.setPermission', { permission, setting: 'granted', browserContextId });
  const place = { latitude: 55.75, longitude: 37.62, accuracy: 10 };
  await cdp().send('Emulation.setGeolocationOverride', place);
});
afterEach(leave);

it('shows the place no longer to somebody whose chat is deleted', async () => {
  const { mama, papa } = await householdAccounts();
  const phone = await startDevice(papa, 'ruredazidar.phone');
  await logIn(mama);
  openGeo(papa.jid);
  await setGeoSessionSharing(true);
  while (!(await phone.read())?.includes('geo-pos'));
  deleteChat(papa.jid);
  expect(useGeoLink.getState().session).toBeNull();
  while (!(await phone.read())?.includes('geo-off'));
  await phone.stop();
});
