import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getBridge, installSubstitutes } from '../bridge/bridge';
import { FROM_REFUSED } from '../chats/preview';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { installHistoryHost } from '../messaging/archive/testing/history-host';
import { startDevice, type TestDevice } from '../omemo/testing/devices';
import { setDeviceTrust } from '../omemo/trust';
import { householdAccounts } from '../session/testing';
import { leave, logIn, messagesWith, startClient, unreadOf } from './testing/client';

const LIMIT = { timeout: 40_000 };

let noticed: string[];

beforeEach(() => {
  noticed = [];
  installHistoryHost();
  const note = async (text: string) => ({ ok: noticed.push(text) > 0 });
  installSubstitutes({
    ...getBridge(),
    notifyShow: ({ body }) => note(body),
    notifyClose: () => note('closed'),
  });
  startClient();
});
afterEach(leave);

/** Tells the account's other devices that this one has shown a chat up to a message. */
async function showRead({ client, account }: TestDevice, chat: string, message: XmlElement) {
  const stanzaId = message.getChildren('stanza-id').find(({ attrs }) => attrs.by === account.jid);
  const displayed = xml('displayed', { xmlns: NS.MDS_DISPLAYED }, stanzaId);
  const publish = xml('publish', { node: NS.MDS_DISPLAYED }, xml('item', { id: chat }, displayed));
  const pubsub = xml('pubsub', { xmlns: NS.PUBSUB }, publish);
  await client.iqCaller.request(xml('iq', { type: 'set' }, pubsub));
}

it('tells of what was missed only where no other device has shown it', async () => {
  const { mama, papa, stranger } = await householdAccounts();
  // Both ask where their keys come from, and only one question can be open.
  const phone = await startDevice(papa, 'phone');
  const other = await startDevice(stranger, 'phone');
  await logIn(mama);
  await phone.write(mama.jid, 'Раз');
  await vi.waitFor(() => expect(noticed).toEqual(['Раз']), LIMIT);
  await leave();
  expect(noticed.splice(0)).toEqual(['Раз', 'closed']);

  const tablet = await startDevice(mama, 'tablet');
  await phone.write(mama.jid, 'Два');
  await phone.write(mama.jid, 'Три');
  await tablet.receive();
  await showRead(tablet, papa.jid, await tablet.receive());
  await other.write(mama.jid, 'Здравствуйте');
  await other.write(mama.jid, 'Вы дома?');
  await tablet.receive();
  const last = await tablet.receive();

  await logIn(mama);
  await vi.waitFor(() => expect(noticed).toEqual(['Вы дома?']), LIMIT);
  expect([messagesWith(papa).length, unreadOf(papa), unreadOf(stranger)]).toEqual([3, 0, 2]);
  await showRead(tablet, stranger.jid, last);
  await vi.waitFor(() => expect(noticed).toEqual(['Вы дома?', 'closed']), LIMIT);
  await Promise.all([phone.stop(), other.stop(), tablet.stop()]);
});

it('puts no words of a refused device into a notice', async () => {
  const { mama, papa } = await householdAccounts();
  const stolen = await startDevice(papa, 'phone');
  await logIn(mama);
  setDeviceTrust(papa.jid, stolen.deviceId, 'untrusted');
  await stolen.write(mama.jid, 'Займи 5000');
  await vi.waitFor(() => expect(noticed).toEqual([FROM_REFUSED]), LIMIT);
  await stolen.stop();
});
