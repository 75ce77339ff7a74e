import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { findContact } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { isInRoom, liveRoom } from '../../chats/live-rooms';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import type { XmppClient } from '../../session/client';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { sessionPlan } from '../../session/plan';
import { getXmpp } from '../../session/runtime';
import { connectPeer, householdAccounts, type TestAccount } from '../../session/testing';
import { takeArchiveResult } from '../archive/archive-query';
import { catchUpArchive } from '../archive/catch-up';
import { takeChatMessage } from '../receiving/incoming';
import { loadBookmarksAndJoin, takeNotedRoom } from './autojoin';
import { readBookmarks, upsertBookmark } from './bookmarks';
import { mucRoomExists } from './configuration';
import { createMucRoom } from './create';
import { onMucDenied } from './events';
import { joinMuc } from './join';
import { handleMucPresence, takeRoomNews } from './presence';
import { type Absence, absenceFrom, isMucSendReady, resetMucSendReady } from './standing';

const LIMIT = { timeout: 20_000 };

let mama: TestAccount;
let papa: TestAccount;
let olya: TestAccount;
/** Папа's device: he owns the room. */
let owner: XmppClient;
let room: BareJid;

beforeEach(async () => {
  Object.assign(sessionPlan, {
    presence: [handleMucPresence],
    message: [takeArchiveResult, takeRoomNews, takeNotedRoom, takeChatMessage],
    online: [loadBookmarksAndJoin],
    connectionEnd: [resetMucSendReady],
  });
  ({ mama, papa, stranger: olya } = await householdAccounts());
  owner = await connectPeer(papa);
  room = bareJid(`${papa.user}@groups.${papa.domain}`);
  await enter('papa');
  await configure({
    'muc#roomconfig_persistentroom': '1',
    'muc#roomconfig_membersonly': '1',
    'muc#roomconfig_whois': 'anyone',
  });
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
});
afterEach(async () => {
  await disconnectXmpp();
  await owner.stop();
  document.getElementById('toast-root')?.remove();
});

const contact = () => findContact(useSession.getState().contacts, room);
const readers = () => useSession.getState().getMucMemberBareJids(room);

it('is ready for messages once it is in the room, and not after a refusal', async () => {
  const denied = vi.fn();
  const stop = onMucDenied(denied);
  expect(await joinMuc(room)).toBe(false);
  expect(denied).toHaveBeenCalledWith(room, 'members');
  expect([absenceFrom(room), isMucSendReady(room)]).toEqual(['members', false]);
  stop();

  await setAffiliation(mama, 'member');
  await setAffiliation(olya, 'member');
  const joins = [joinMuc(room), joinMuc(room, { nick: 'Другая' })];
  expect(await Promise.all(joins)).toEqual([true, true]);
  expect([contact()?.mucNick, isInRoom(room)]).toEqual([mama.user, true]);
  expect(isMucSendReady(room)).toBe(true);
  expect(readers().sort()).toEqual([olya.jid, papa.jid].sort());
});

it('hears at once who became a member or no longer is one, present or not', async () => {
  await setAffiliation(mama, 'member');
  await joinMuc(room);
  await setAffiliation(olya, 'member');
  await vi.waitFor(() => expect(readers()).toContain(olya.jid), LIMIT);
  await setAffiliation(olya, 'none');
  await vi.waitFor(() => expect(readers()).toEqual([papa.jid]), LIMIT);
});

it('takes another name when somebody else has its own', async () => {
  await enter(mama.user);
  // Its answer also says that the name above is taken by now.
  await setAffiliation(mama, 'member');
  expect(await joinMuc(room)).toBe(true);
  expect(contact()?.mucNick).toBe(`${mama.user} 2`);
});

const ends: [Absence, string, () => Promise<unknown>][] = [
  ['kicked', 'Вас вывели', () => admin({ nick: mama.user, role: 'none' })],
  ['removed', 'Вас убрали', () => setAffiliation(mama, 'none')],
  ['banned', 'Вам закрыли доступ', () => setAffiliation(mama, 'outcast')],
  ['deleted', 'Этот чат удалили', () => ask(NS.MUC_OWNER, xml('destroy'))],
];
it.each(ends)('says why it is outside: %s', async (why, text, end) => {
  await setAffiliation(mama, 'member');
  await joinMuc(room);
  await upsertBookmark(room, 'Дача', true);
  await end();
  await vi.waitFor(() => expect(absenceFrom(room)).toBe(why), LIMIT);
  expect([isInRoom(room), liveRoom(room).occupants.size]).toEqual([false, 0]);
  expect(isMucSendReady(room)).toBe(false);
  expect(document.querySelector('.toast')?.textContent).toContain(text);
  const device = await connectPeer(mama, 'phone');
  const isNoted = async () => (await readBookmarks(device)).rooms.some(({ jid }) => jid === room);
  await vi.waitFor(async () => expect(await isNoted()).toBe(why !== 'deleted'), LIMIT);
  await device.stop();
});

it('says that nobody has removed a user who left on another device', async () => {
  await setAffiliation(mama, 'member');
  await joinMuc(room);
  const device = await connectPeer(mama, 'phone');
  const resign = xml('query', { xmlns: 'jabber:iq:register' }, xml('remove'));
  await device.iqCaller.request(xml('iq', { type: 'set', to: room, id: 'resign' }, resign));
  await vi.waitFor(() => expect(absenceFrom(room)).toBe('away'), LIMIT);
  await device.stop();
});

it('shows what somebody says through the room to the account alone in the chat with them', async () => {
  await setAffiliation(mama, 'member');
  await joinMuc(room);
  const to = `${room}/${mama.user}`;
  const body = xml('body', null, 'Это секрет');
  await owner.send(xml('message', { type: 'chat', to, id: 'secret' }, body));
  const { findMessage } = useSession.getState();
  await vi.waitFor(() => expect(findMessage(papa.jid, 'secret')).toBeDefined(), LIMIT);
  expect(findMessage(room, 'secret')).toBeUndefined();
  // The archive has it as something from the room.
  await catchUpArchive();
  expect(findMessage(room, 'secret')).toBeUndefined();
});

it('enters a new room with all devices of the account', async () => {
  await setAffiliation(mama, 'member');
  const device = await connectPeer(mama);
  const news: XmlElement[] = [];
  device.on('stanza', (stanza: XmlElement) => stanza.is('message') && news.push(stanza));
  await getXmpp()?.send(xml('presence'));
  await upsertBookmark(room, 'Дача', true);
  await vi.waitFor(() => expect(String(news)).toContain(room), LIMIT);
  expect(isMucSendReady(room)).toBe(false);
  // The other device says the same, and this one follows.
  await device.send(xml('message', { to: mama.jid }, news[0]?.getChildElements()));
  await vi.waitFor(() => expect(isMucSendReady(room)).toBe(true), LIMIT);
  expect(contact()?.name).toBe('Дача');
  await device.stop();
});

it('does not make a room anew that has vanished from the server', async () => {
  await upsertBookmark(room, 'Дача', true);
  await configure({ 'muc#roomconfig_persistentroom': '0' });
  await owner.send(xml('presence', { to: `${room}/papa`, type: 'unavailable' }));
  await vi.waitFor(async () => expect(await mucRoomExists(room)).toBe(false), LIMIT);
  await logInAgain();
  await vi.waitFor(() => expect(absenceFrom(room)).toBe('deleted'), LIMIT);
  expect(await mucRoomExists(room)).toBe(false);
});

it('calls a room as other clients do, whatever is being talked about', async () => {
  await configure({ 'muc#roomconfig_roomname': 'Дача' });
  await setAffiliation(mama, 'member');
  await upsertBookmark(room, papa.user, true);
  await logInAgain();
  const subject = xml('subject', null, 'Кто везёт мангал?');
  await owner.send(xml('message', { type: 'groupchat', to: room }, subject));
  await vi.waitFor(() => expect(contact()?.subject).toBe('Кто везёт мангал?'), LIMIT);
  expect(contact()?.name).toBe('Дача');
  await configure({ 'muc#roomconfig_roomname': 'Дача у реки' });
  await vi.waitFor(() => expect(contact()?.name).toBe('Дача у реки'), LIMIT);
});

it('makes a closed room that lasts, also when the name is taken, and keeps its kind', async () => {
  const title = ` ${papa.user.toUpperCase()}!! `;
  const channel = await createMucRoom(title, 'channel');
  expect(channel).not.toBe(room);
  expect(contact()).toBeUndefined();
  const query = xml('query', { xmlns: NS.DISCO_INFO });
  const info = await getXmpp()?.iqCaller.request(xml('iq', { type: 'get', to: channel }, query));
  for (const part of ['muc_persistent', 'muc_nonanonymous', 'muc_membersonly', title.trim()]) {
    expect(String(info)).toContain(part);
  }
  await expect(createMucRoom('Ещё', 'channel')).rejects.toThrow('Лимит: не больше 1 канала');
  await expect(createMucRoom('  ')).rejects.toThrow('Укажите название');
  expect(isCabinJid(await createMucRoom(`Music ${papa.user}`))).toBe(false);

  await logInAgain();
  await vi.waitFor(() => expect(isMucSendReady(channel)).toBe(true), LIMIT);
  expect(findContact(useSession.getState().contacts, channel)).toMatchObject({
    name: title.trim(),
    kind: 'channel',
  });
});

async function logInAgain(): Promise<void> {
  await disconnectXmpp();
  await connectXmpp(mama);
}

async function enter(nick: string): Promise<void> {
  await owner.send(xml('presence', { to: `${room}/${nick}` }, xml('x', { xmlns: NS.MUC })));
}

function configure(fields: Record<string, string>): Promise<unknown> {
  const settings = Object.entries({
    FORM_TYPE: 'http://jabber.org/protocol/muc#roomconfig',
    ...fields,
  });
  return ask(
    NS.MUC_OWNER,
    xml(
      'x',
      { xmlns: NS.DATA_FORMS, type: 'submit' },
      settings.map(([name, value]) => xml('field', { var: name }, xml('value', null, value))),
    ),
  );
}

const setAffiliation = ({ jid }: TestAccount, affiliation: string) => admin({ jid, affiliation });

const admin = (item: Record<string, string>) => ask(NS.MUC_ADMIN, xml('item', item));

function ask(xmlns: string, content: XmlElement): Promise<unknown> {
  const query = xml('query', { xmlns }, content);
  return owner.iqCaller.request(xml('iq', { type: 'set', to: room }, query));
}
