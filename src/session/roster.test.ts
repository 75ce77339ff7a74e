import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { devicesOf } from '../chats/live-rooms';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { useSettings } from '../platform/settings';
import { connectXmpp, disconnectXmpp } from './connection';
import { sessionPlan } from './plan';
import { announcePresence } from './presence';
import {
  acceptSubRequest,
  addContact,
  declineSubRequest,
  loadRoster,
  removeFromRoster,
  shouldRosterRemove,
  takeAvailability,
  takeSubscriptionPresence,
} from './roster';
import { getXmpp, type XmppClient } from './runtime';
import { connectPeer, householdAccounts, type TestAccount } from './testing';

const peers: XmppClient[] = [];
let mama: TestAccount;
let papa: TestAccount;
let stranger: TestAccount;

beforeEach(async () => {
  ({ mama, papa, stranger } = await householdAccounts());
  Object.assign(sessionPlan, {
    online: [loadRoster, announcePresence],
    presence: [takeSubscriptionPresence, takeAvailability],
  });
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
});

afterEach(async () => {
  await Promise.all(peers.splice(0).map((peer) => peer.stop()));
  await disconnectXmpp();
});

async function join(account: TestAccount): Promise<XmppClient> {
  const peer = await connectPeer(account);
  peers.push(peer);
  return peer;
}

const store = () => useSession.getState();
const entry = ({ jid }: TestAccount) => store().contacts.find((contact) => contact.jid === jid);
const soon = (check: () => void) => vi.waitFor(check, { timeout: 5_000 });

it('shows who is there at the first login, and who has left during a pause', async () => {
  const phone = await join(papa);
  await connectXmpp(mama);
  await soon(() =>
    expect(entry(papa)).toMatchObject({
      name: 'Папа',
      subscription: 'both',
    }),
  );
  await soon(() => expect(devicesOf(papa.jid)).toEqual([`${papa.jid}/phone`]));
  await getXmpp()?.stop();
  await phone.stop();
  await connectXmpp(mama);
  await soon(() => expect(devicesOf(papa.jid)).toEqual([]));
});

it('approves people of the roster by itself, but nobody who has only written', async () => {
  await connectXmpp(mama);
  await soon(() => expect(entry(papa)).toBeDefined());
  store().touchContact(stranger.jid, 'Привет!', Date.now());
  const [known, unknown] = await Promise.all([join(papa), join(stranger)]);
  const answers: string[] = [];
  for (const peer of [known, unknown]) {
    peer.on('stanza', ({ name, attrs: { from = '', type } }) => {
      if (name === 'presence' && type?.startsWith('subscribe')) answers.push(`${type} ${from}`);
    });
    await peer.send(xml('presence', { type: 'unsubscribed', to: mama.jid }));
    await peer.send(xml('presence', { type: 'unsubscribe', to: mama.jid }));
    await peer.send(xml('presence', { type: 'subscribe', to: mama.jid }));
  }
  await soon(() => expect(store().subRequests).toEqual([stranger.jid]));
  await soon(() => expect(answers).toEqual([`subscribed ${mama.jid}`, `subscribe ${mama.jid}`]));

  await acceptSubRequest(stranger.jid);
  await soon(() => expect(answers).toHaveLength(4));
  expect(store().subRequests).toEqual([]);
});

it('adds, declines and removes people', async () => {
  await connectXmpp(mama);
  await soon(() => expect(entry(papa)).toBeDefined());
  const phone = await join(stranger);
  const asked = vi.fn();
  phone.on('stanza', ({ attrs }) => attrs.type === 'subscribe' && asked());

  await addContact(bareJid(`${stranger.jid}/phone`), 'Незнакомец');
  await soon(() => expect(asked).toHaveBeenCalledOnce());
  await soon(() =>
    expect(entry(stranger)).toMatchObject({ name: 'Незнакомец', subscription: 'none' }),
  );
  await removeFromRoster(stranger.jid);
  await removeFromRoster(stranger.jid);
  await soon(() => expect(entry(stranger)).toBeUndefined());

  await phone.send(xml('presence', { type: 'subscribe', to: mama.jid }));
  await soon(() => expect(store().subRequests).toEqual([stranger.jid]));
  const declined = new Promise<void>((resolve) => {
    phone.on('stanza', ({ attrs }) => attrs.type === 'unsubscribed' && resolve());
  });
  await declineSubRequest(stranger.jid);
  expect(store().subRequests).toEqual([]);
  // Until then the server takes another request for the same one.
  await declined;

  // Whoever is added is wanted, so their own request needs no second answer.
  await phone.send(xml('presence', { type: 'subscribe', to: mama.jid }));
  await soon(() => expect(store().subRequests).toEqual([stranger.jid]));
  await addContact(stranger.jid);
  expect(store().subRequests).toEqual([]);
  await soon(() => expect(entry(stranger)?.subscription).toBe('from'));
});

it('asks no longer what another own device has answered', async () => {
  await connectXmpp(mama);
  const [tablet, phone] = await Promise.all([join(mama), join(stranger)]);
  await phone.send(xml('presence', { type: 'subscribe', to: mama.jid }));
  await soon(() => expect(store().subRequests).toEqual([stranger.jid]));
  await tablet.send(xml('presence', { type: 'subscribed', to: stranger.jid }));
  await soon(() => expect(entry(stranger)?.subscription).toBe('from'));
  expect(store().subRequests).toEqual([]);
});

it('says that there is no connection', async () => {
  await expect(addContact(bareJid('anna@household.test'))).rejects.toThrow('Нет связи с сервером');
});

it.each([
  ['a person', 'anna@household.test', {}, true],
  ['the own account', 'Mama@household.test', {}, false],
  ['a device', 'anna@household.test/phone', {}, false],
  ['a server', 'household.test', {}, false],
  ['a room', 'family@groups.household.test', { kind: 'group' as const }, false],
  ['a room known by its nick', 'family@groups.household.test', { mucNick: 'mama' }, false],
  ['a cabin', 'music-1@groups.household.test', {}, false],
])('knows whether %s can stand on a roster', (_case, jid, fields, expected) => {
  const contact = { jid: bareJid(jid), name: '', ...fields };
  expect(shouldRosterRemove(bareJid('mama@household.test'), jid, contact)).toBe(expected);
});
