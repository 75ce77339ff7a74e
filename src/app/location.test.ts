import { afterEach, beforeAll, expect, it } from 'vitest';
import { cdp } from 'vitest/browser';
import { xml } from '../chats/stanza';
import { setGeoSharing } from '../location/choice';
import { openGeo, setGeoSessionSharing } from '../location/session';
import { useGeoLink } from '../location/state';
import { startDevice } from '../omemo/testing/devices';
import { connectPeer, householdAccounts } from '../session/testing';
import {
  acceptSubRequest,
  deleteChat,
  leave,
  logIn,
  requests,
  startClient,
} from './testing/client';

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
  const phone = await startDevice(papa, 'phone');
  await logIn(mama);
  openGeo(papa.jid);
  await setGeoSessionSharing(true);
  while (!(await phone.read())?.includes('geo-pos'));
  deleteChat(papa.jid);
  expect(useGeoLink.getState().session).toBeNull();
  while (!(await phone.read())?.includes('geo-off'));
  await phone.stop();
});

it('says who sees the user from now on because they are a contact now', async () => {
  const { mama, stranger } = await householdAccounts();
  await logIn(mama);
  setGeoSharing(true);
  const peer = await connectPeer(stranger);
  await peer.send(xml('presence', { to: mama.jid, type: 'subscribe' }));
  await expect.poll(requests).toEqual([stranger.jid]);
  expect(document.querySelector('.toast')).toBeNull();
  await acceptSubRequest(stranger.jid);
  const toast = () => document.querySelector('.toast')?.textContent;
  await expect.poll(toast).toContain(`${stranger.user} теперь видит вас на карте`);
  await peer.stop();
});
