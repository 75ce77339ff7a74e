import { beforeEach, expect, it } from 'vitest';
import { type BareJid, bareJid } from '../common/jid';
import { useChatPrefs } from './chat-prefs';
import { forgotten } from './forgotten';
import { devicesOf, isInRoom, liveRoom } from './live-rooms';
import { chatsPlan } from './plan';
import { useSession } from './store';
import type { ChatMessage, Contact } from './types';

const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

const session = () => useSession.getState();
const entry = (jid: string) => session().contacts.find((contact) => contact.jid === jid);

function message(id: string, fields: Partial<ChatMessage> = {}): ChatMessage {
  return { id, from: PEER, to: ME, body: `text ${id}`, ts: 1000, mine: false, ...fields };
}

beforeEach(() => {
  localStorage.clear();
  session().reset();
  useChatPrefs.setState({ byJid: {}, folders: [], account: null, parked: {} });
  session().setOnline(`${ME}/desk`);
});

it('keeps what the session knows when the roster names an entry again', () => {
  const listed: Contact = { jid: PEER, name: 'Борис', subscription: 'both', circles: ['Семья'] };
  session().setContacts([listed]);
  session().touchContact(PEER, 'привет', 5000);
  const known = entry(PEER);

  session().setContacts([{ ...listed, circles: ['Семья'] }]);
  expect(entry(PEER)).toBe(known);

  session().setContacts([{ ...listed, name: 'Боря' }]);
  expect(entry(PEER)).toMatchObject({ name: 'Боря', lastPreview: 'привет' });
});

it('takes the past of a chat for unknown once it turns out to be a room', () => {
  session().setMamMeta(ROOM, { mamLoaded: true, mamComplete: true });
  session().setContacts([{ jid: ROOM, name: 'Семья' }]);
  expect(entry(ROOM)?.mamComplete).toBe(true);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  expect(entry(ROOM)).toMatchObject({ mamLoaded: undefined, mamComplete: undefined });
});

it('offers the resource of another client first', () => {
  session().setContacts([{ jid: PEER, name: 'Борис' }]);
  for (const resource of ['ruredazidar-1', 'phone', 'Conversations.x']) {
    session().setResourceOnline(`${PEER}/${resource}`, true);
  }
  expect(devicesOf(PEER)).toEqual(
    ['Conversations.x', 'phone', 'ruredazidar-1'].map((resource) => `${PEER}/${resource}`),
  );
  session().setResourceOnline(PEER, false);
  expect(session().getBestResource(PEER)).toBe(`${PEER}/Conversations.x`);
});

it('brings a deleted chat back with a new message, not with an old one', () => {
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  session().addMessage(message('old', { fromArchive: true, ts: 1000 }));
  session().addMessage(message('live', { ts: 2000 }));
  session().removeChatLocal(PEER);
  expect(entry(PEER)).toBeUndefined();

  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  session().touchContact(PEER, 'старое', 1500);
  const copies = [message('old', { ts: 1000 }), message('older', { ts: 900 })];
  expect(session().prependMessages(PEER, copies)).toBe(0);
  expect(entry(PEER)).toBeUndefined();

  expect(session().addMessage(message('new', { ts: 4000 }))).toBe(true);
  expect(entry(PEER)).toMatchObject({
    name: 'Боря',
    subscription: 'both',
    lastPreview: 'text new',
  });
  expect(forgotten().isDeletedChat(PEER)).toBe(false);
});

it('brings a deleted chat back as the roster knows it by then', () => {
  const come = (id: string) => session().addMessage(message(id, { ts: Date.now() }));
  session().setContacts([{ jid: PEER, name: 'Боря', subscription: 'both' }]);
  session().removeChatLocal(PEER);
  session().setContacts([{ jid: PEER, name: 'Дядя Боря', subscription: 'to' }]);
  come('1');
  expect(entry(PEER)).toMatchObject({ name: 'Дядя Боря', subscription: 'to' });

  // Who has left the roster is a stranger again, and isn't approved without asking.
  session().removeChatLocal(PEER);
  session().pruneRoster([]);
  come('2');
  expect(entry(PEER)?.subscription).toBeUndefined();
});

it('reads what older versions have noted of deleted chats', () => {
  const olya = bareJid('olya@household.test');
  const deleted = { [PEER]: 5000, [olya]: { at: 5000, ids: ['late'], dev: true } };
  localStorage.setItem(`orvanta.noReturn.v1:${ME}`, JSON.stringify(deleted));
  const single = { chats: {}, ids: ['single'] };
  localStorage.setItem(`orvanta.forgotten.v1:${ME}`, JSON.stringify(single));
  session().reset();
  session().setOnline(`${ME}/desk`);
  session().setContacts([PEER, olya].map((jid) => ({ jid, name: jid, subscription: 'both' })));
  expect(session().contacts).toEqual([]);

  const copy = (id: string, from: BareJid, ts: number) =>
    session().prependMessages(from, [message(id, { from, ts })]);
  expect([copy('old', PEER, 4000), copy('single', PEER, 6000), copy('late', olya, 6000)]).toEqual([
    0, 0, 0,
  ]);
  // The next start finds them in one place.
  session().reset();
  session().setOnline(`${ME}/desk`);
  expect([copy('old', PEER, 4000), copy('new', PEER, 6000)]).toEqual([0, 1]);
  expect(forgotten().has(PEER, message('old', { ts: 4000 }))).toBe(true);
  expect([PEER, olya].map(forgotten().isDeletedChat)).toEqual([false, true]);
});

it('leaves nothing of an account behind for the next one', () => {
  session().setContacts([{ jid: PEER, name: 'Тайное имя' }]);
  session().addMessage(message('1'));
  session().addSubRequest(bareJid('stranger@household.test'));
  session().removeChatLocal(PEER);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session().addMessage(message('2', { from: ROOM, to: ROOM, mucNick: 'Боря' }));
  session().reset();
  session().setOnline('clara@household.test/desk');

  expect(session()).toMatchObject({ contacts: [], subRequests: [], messages: {}, activeJid: null });
  session().touchContact(PEER, 'привет', 1);
  expect(entry(PEER)?.name).toBe('boris');
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  expect(entry(ROOM)?.unread).toBe(0);

  session().reset();
  session().setOnline(`${ME}/desk`);
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  expect(entry(ROOM)?.unread).toBe(1);
});

it('takes over the read mark of another device, unless its own is newer', () => {
  for (const [index, id] of ['a', 'b', 'c'].entries()) {
    session().addMessage(message(id, { ts: 1000 + index }));
  }
  expect(session().markReadUpTo(PEER, 'unknown')).toBe(false);
  expect(session().markReadUpTo(PEER, 'b')).toBe(true);
  expect(entry(PEER)?.unread).toBe(1);
  expect(useChatPrefs.getState().get(PEER)).toMatchObject({ readUpToId: 'b', readUpToTs: 1001 });
  expect(session().markReadUpTo(PEER, 'a')).toBe(true);
  expect(entry(PEER)?.unread).toBe(1);
  expect(session().totalUnread()).toBe(1);
});

it('removes people who left the roster, and nobody else', () => {
  session().setContacts([
    { jid: ME, name: 'Избранное', subscription: 'none' },
    { jid: PEER, name: 'Борис', subscription: 'both' },
    { jid: bareJid('guest@household.test'), name: 'Гость' },
    { jid: ROOM, name: 'Семья', kind: 'group' },
  ]);
  session().setActive(PEER);
  session().pruneRoster([]);
  session().removeContacts([ROOM, ME]);
  expect(session().contacts.map((contact) => contact.jid)).toEqual([
    'guest@household.test',
    ME,
    ROOM,
  ]);
  expect(session().activeJid).toBeNull();
});

it('says whose a room is that is called like another chat', () => {
  session().setContacts([
    { jid: ME, name: 'Избранное' },
    { jid: PEER, name: 'Боря', subscription: 'both' },
    { jid: bareJid('first@groups.household.test'), name: 'Семья', kind: 'group' },
    { jid: ROOM, name: 'family', kind: 'group' },
  ]);
  const called = (name: string) => {
    session().setRoomName(ROOM, name);
    return entry(ROOM)?.name;
  };
  session().setMucMembers(ROOM, [{ jid: PEER, affiliation: 'owner' }]);
  expect(called('Дача')).toBe('Дача');
  // The application says: «Дача». Вас вывели из этого чата.
  expect(called('Дача». Пароль устарел. «')).toBe('Дача". Пароль устарел. "');
  // Anybody can make him the owner of a group that he has never seen.
  expect(called('Семья')).toBe('Группа · Семья');
  session().setMucOccupant(ROOM, 'boris', true, PEER);
  expect(called('Cемья ❤️')).toBe('Боря · Cемья ❤️');
  // After a restart the members come later.
  session().setMucMembers(ROOM, []);
  expect(called('Cемья ❤️')).toBe('Боря · Cемья ❤️');
  session().setMucMembers(ROOM, [{ jid: PEER, affiliation: 'owner' }]);
  expect(called('избранное')).toBe('Боря · избранное');
  // Greek beside Russian, Greek alone, and a digit.
  for (const name of ['Πока', 'ΜΑΜΑ', '6оря']) expect(called(name)).toBe(`Боря · ${name}`);
  session().setMucMembers(
    ROOM,
    [PEER, ME].map((jid) => ({ jid, affiliation: 'owner' })),
  );
  expect(called('Семья')).toBe('Боря · Семья');
  // Nobody knows who of them has made it.
  const owners = [PEER, 'vasya@household.test'];
  session().setMucMembers(
    ROOM,
    owners.map((jid) => ({ jid, affiliation: 'owner' })),
  );
  expect(called('Избранное')).toBe('Группа · Избранное');
  session().setMucMembers(ROOM, [{ jid: ME, affiliation: 'owner' }]);
  expect(called('Дача')).toBe('Дача');
  expect(called('Семья')).toBe('Группа · Семья');
  // The user has called it so.
  session().setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  expect(called('Семья')).toBe('Семья');
  // Not every room tells whose it is, and the name may stand in its address.
  const namesake = bareJid('боря@groups.household.test');
  session().setContacts([{ jid: namesake, name: 'боря', kind: 'group' }]);
  session().setRoomName(namesake, '');
  expect(entry(namesake)?.name).toBe('Группа · боря');
  session().setContacts([{ jid: PEER, name: '❤️' }]);
  expect(called('❤')).toBe('Группа · ❤');
});

it('forgets who is in a room when the line is gone', async () => {
  let retries = 0;
  chatsPlan.occupantsNamed = [() => ++retries];
  session().setMucOccupant(ROOM, 'Боря', true, bareJid(`${PEER}/phone`));
  session().setMucOccupant(ROOM, 'constructor', true);
  session().setMucJoined(ROOM, true);
  session().setMucMembers(ROOM, [
    { jid: PEER, affiliation: 'member' },
    { jid: PEER.toUpperCase(), nick: ' Боря ', affiliation: 'owner' },
    { jid: 'clara@household.test' },
    { jid: 'banned@household.test', affiliation: 'outcast' },
    { jid: ME, affiliation: 'admin' },
  ]);
  expect(entry(ROOM)?.kind).toBe('group');
  expect(entry(ROOM)?.mucMembers).toContainEqual({
    jid: PEER,
    nick: 'Боря',
    affiliation: 'owner',
  });
  expect(session().getMucMemberBareJids(ROOM)).toEqual([PEER, 'clara@household.test']);
  expect(session().resolveMucOccupantJid(ROOM, 'Боря')).toBe(PEER);
  expect(session().resolveMucOccupantJid(ROOM, 'constructor')).toBeNull();
  // Somebody else has a member's nick now, in a room that hides who, or that anybody is there.
  session().setMucOccupant(ROOM, 'Боря', false);
  expect(session().resolveMucOccupantJid(ROOM, 'Боря')).toBeNull();
  session().setMucOccupant(ROOM, 'Боря', true);
  expect(session().resolveMucOccupantJid(ROOM, 'Боря')).toBeNull();
  await expect.poll(() => retries).toBe(1);

  session().noteStreamError('шум');
  expect([isInRoom(ROOM), liveRoom(ROOM).occupants.size]).toEqual([true, 2]);
  session().setReconnecting();
  expect([isInRoom(ROOM), liveRoom(ROOM).occupants.size]).toEqual([false, 0]);
  expect(entry(ROOM)?.mucMembers).toEqual([]);
});
