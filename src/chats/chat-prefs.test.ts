/*
 * Runs the chat preferences store against the browser's real localStorage. Most tests act on the
 * shared `useChatPrefs`, which `beforeEach` empties, and read its state back. Where a restart
 * matters, the test builds a second store with `createChatPrefs`, which reads the record when it
 * is created. Another tab is played by an iframe of the same origin, whose writes to storage this
 * window hears of as events, so those tests have to wait for them.
 */
import { beforeEach, expect, it } from 'vitest';
import { bareJid } from '../common/jid';
import { flushDelayedWrites } from '../platform/delayed-write';
import { createChatPrefs, useChatPrefs } from './chat-prefs';
import { changeLiveRoom } from './live-rooms';
import type { Contact } from './types';
import { loadWallpaper } from './wallpapers';

const STORAGE_KEY = 'ruredazidar-chat-prefs';
const ME = bareJid('anna@household.test');
const PEER = bareJid('boris@household.test');
const ROOM = bareJid('room-7x@groups.household.test');

/**
 * Asks for the state anew on each call, because a change replaces the state object and a kept one
 * would show old values.
 */
const prefs = () => useChatPrefs.getState();
/**
 * The address comes from the name, so `person('anna')` is ME and `person('boris')` is PEER.
 */
const person = (name: string, fields: Partial<Contact> = {}): Contact => ({
  jid: bareJid(`${name}@household.test`),
  name,
  ...fields,
});

beforeEach(() => {
  // A delayed write left by the test before must run now, or it would land in storage after the
  // clearing.
  flushDelayedWrites();
  localStorage.clear();
  // This counts as a choice of the user, so the store writes an empty record; a test that needs
  // its own text in storage puts it there afterwards.
  useChatPrefs.setState({ byJid: {}, folders: [], account: null, parked: {} });
});

it('sorts the own chat first, then pins, then the newest', () => {
  const own = person('anna');
  const room = person('room', { kind: 'group' });
  const early = person('early', { lastTs: 5 });
  const late = person('late');
  const pinned = person('pinned');
  prefs().togglePin(pinned.jid);
  prefs().touchChat(late.jid, 9);
  // The older time must not replace the newer one: `late` stays at 9 and so stands before `early`
  // with 5.
  prefs().touchChat(late.jid, 3);
  const all = [early, late, room, pinned, own];
  expect(prefs().sortContacts(all, ME)).toEqual([own, pinned, room, late, early]);
  // The room has no entry and counts as pinned by its kind, so the first toggle has to store an
  // explicit false.
  prefs().togglePin(room.jid, 'group');
  expect(prefs().isPinned(room.jid, 'group')).toBe(false);
});

it('names a chat by what people know about it', () => {
  const mucMembers = [ME, PEER, 'c@x', 'd@x'].map(
    (jid) => ({ jid: bareJid(jid), affiliation: 'member' }) as const,
  );
  const room: Contact = { jid: ROOM, name: 'room-7x', kind: 'group', mucMembers };
  // Four members less the own account leave three: two are named and the third is only counted.
  expect(prefs().displayName(room, ME)).toBe('boris, c@x и ещё 1');
  prefs().setNickname(PEER, ' Боря ');
  const pair = { ...room, mucMembers: mucMembers.slice(0, 2) };
  // The nickname was given with spaces around it and shows without them, inside the name of a room
  // too.
  expect(prefs().displayName(pair, ME)).toBe('Группа · Боря');
  expect(prefs().displayName({ ...room, mucMembers: [] }, ME)).toBe('room-7x');
  // With an empty member list the name comes from the nicks in the live room; the own one, given
  // as `mucNick`, is left out.
  changeLiveRoom(ROOM, () => ({
    occupants: new Map(['Аня', 'Гость'].map((nick) => [nick, null])),
  }));
  expect(prefs().displayName({ ...room, mucMembers: [], mucNick: 'Аня' }, ME)).toBe(
    'Группа · кто-то (Гость)',
  );
  expect(prefs().displayName({ ...room, name: 'Семья' }, ME)).toBe('Семья');
  expect(prefs().displayName(person('anna'), bareJid(`${ME}/desk`))).toBe('Избранное');
  const stranger = { jid: bareJid('папа@evil.test'), name: 'папа' };
  // The name says no more than the local part of an address on another server, so the whole
  // address shows, and a subscription doesn't change that.
  expect(prefs().displayName(stranger, ME)).toBe('папа@evil.test');
  expect(prefs().displayName({ ...stranger, subscription: 'both' }, ME)).toBe('папа@evil.test');
  // Phones cut the end of a name, and with it whose server it is.
  for (const [domain, shown] of [
    ['household.test.evil.test', '….evil.test'],
    ['bank.test.with-much-in-between.evil.test', '…uch-in-between.evil.test'],
  ]) {
    // The first domain begins with the name of the own server, and just that part is cut. The
    // second is too long and keeps its last 24 characters.
    const jid = bareJid(`папа@${domain}`);
    expect(prefs().displayName({ ...stranger, jid }, ME)).toBe(`папа@${shown}`);
    // A server can write by itself.
    const server = { jid: bareJid(String(domain)), name: String(domain) };
    expect(prefs().displayName(server, ME)).toBe(shown);
  }
  expect(prefs().displayName({ ...person('boris'), subscription: 'both' }, ME)).toBe('Боря');
  const all = [room, person('boris')];
  // The search text is trimmed and put in lower case, and it finds the room as well, whose shown
  // name contains the nickname of its member.
  expect(prefs().filterContacts(all, { type: 'all' }, { q: ' БОРЯ', meBare: ME })).toEqual(all);
});

it('lists a chat in its folders until it is archived', () => {
  const boris = person('boris', { circles: ['Друзья'] });
  const id = prefs().createFolder(' ');
  // `bareJid` drops the device part, so the folder holds the plain address that the contact has.
  prefs().toggleInFolder(id, bareJid(`${PEER}/phone`));
  // A blank new name is ignored, and the folder keeps the one it got when it was created with a
  // blank name.
  prefs().renameFolder(id, ' ');
  expect(prefs().folders).toMatchObject([{ name: 'Папка', jids: [PEER], order: 1 }]);
  const views = [
    { type: 'folder', folderId: id },
    { type: 'circle', circle: 'Друзья' },
    { type: 'circle', circle: '' },
    { type: 'archive' },
  ] as const;
  const counts = () => views.map((view) => prefs().filterContacts([boris], view).length);
  // Boris is in the folder and in his circle; the empty circle stands for chats without any
  // circle, so it doesn't list him.
  expect(counts()).toEqual([1, 1, 0, 0]);
  prefs().toggleArchive(PEER);
  expect(counts()).toEqual([0, 0, 0, 1]);
});

it('moves read marks forward only', () => {
  prefs().setReadState(PEER, { unread: 3, readUpToId: 'b', readUpToTs: 20, peerReadUpToTs: 20 });
  // Both times stay at 20 although 10 arrives later, while the unread count simply takes the
  // latest value.
  prefs().setReadState(PEER, { unread: 0, readUpToId: 'a', readUpToTs: 10, peerReadUpToTs: 10 });
  expect(prefs().get(PEER)).toEqual({
    unread: 0,
    readUpToId: 'a',
    readUpToTs: 20,
    peerReadUpToTs: 20,
  });
});

it('mutes until a time or for ever', () => {
  // Each pair is the value given and whether the chat is muted then; 0 and -1 both mean for ever,
  // and a time that has passed mutes nothing.
  const cases = [
    [null, false],
    [0, true],
    [-1, true],
    [Date.now() - 1, false],
    [Date.now() + 60_000, true],
  ] as const;
  for (const [until, isMuted] of cases) {
    prefs().setMute(PEER, until);
    expect(prefs().isMuted(PEER), String(until)).toBe(isMuted);
  }
});

it('finds everything again after a restart, the picture outside the record', async () => {
  // About three million characters, so the limit of 1000 for the record below fails if the picture
  // is stored in it.
  const picture = `data:image/png;base64,${'A'.repeat(3_000_000)}`;
  await prefs().setWallpaper(PEER, picture);
  prefs().createFolder('Семья');
  prefs().dismissVpnBanner('forever');
  prefs().touchChat(PEER, 7);
  flushDelayedWrites();
  expect(localStorage.getItem(STORAGE_KEY)?.length).toBeLessThan(1000);

  // A new store has nothing but storage to go by, just like the app after a reload.
  const next = createChatPrefs().getState();
  expect(next).toMatchObject({ folders: prefs().folders, vpnBannerHideUntil: 0 });
  expect(next.get(PEER).lastTs).toBe(7);
  expect(await loadWallpaper(next.get(PEER).wallpaper ?? '')).toBe(picture);
  await next.setWallpaper(PEER, null);
  expect(next.get(PEER).wallpaper).toBeNull();
});

it('shows nobody what another account of the device has chosen or read', () => {
  const papa = 'papa@household.test';
  prefs().switchAccount(ME);
  prefs().setNickname(PEER, 'Свёкор');
  prefs().setMute(PEER, -1);
  prefs().addToFolder(prefs().createFolder('Подарок папе'), PEER);
  prefs().setReadState(PEER, { unread: 2 });
  // These objects are replaced and never changed in place, so they still hold what ME had after
  // the account is switched.
  const { byJid, folders } = prefs();

  prefs().switchAccount(papa);
  expect(prefs()).toMatchObject({ byJid: {}, folders: [] });
  prefs().setNickname(PEER, 'Отец');
  flushDelayedWrites();

  // The record was last written for the other account, so what ME chose has to come out of the
  // parked part.
  const next = createChatPrefs();
  next.getState().switchAccount(ME);
  expect(next.getState()).toMatchObject({ byJid, folders });
  next.getState().switchAccount(papa);
  expect(next.getState().get(PEER)).toEqual({ nickname: 'Отец' });
});

it('keeps what another tab stores for its own account', async () => {
  const papa = 'papa@household.test';
  prefs().switchAccount(ME);
  prefs().setReadState(PEER, { unread: 2 });
  const otherTab = document.body.appendChild(document.createElement('iframe'));
  const own = { byJid: { [PEER]: { pinned: true, unread: 7 } }, folders: [] };
  // An older count for ME than the 2 in this tab; the newer one must win.
  const parked = { [ME]: { byJid: { [PEER]: { unread: 1 } }, folders: [] } };
  const state = { account: papa, ...own, parked, vpnBannerHideUntil: 7 };
  otherTab.contentWindow?.localStorage.setItem(STORAGE_KEY, JSON.stringify({ state }));
  // On a busy machine the news of it comes later than the next write.
  flushDelayedWrites();
  // The banner time occurs only in the other tab's record, so seeing 7 proves that its news has
  // arrived.
  await expect.poll(() => prefs().vpnBannerHideUntil).toBe(7);

  prefs().setMute(PEER, -1);
  expect(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '').state).toMatchObject({
    account: ME,
    byJid: { [PEER]: { muteUntil: -1, unread: 2 } },
    parked: { [papa]: own },
  });
  otherTab.remove();
});

it('keeps a choice that another tab of the account has stored over', async () => {
  prefs().switchAccount(ME);
  prefs().setNickname(PEER, 'Боря');
  const otherTab = document.body.appendChild(document.createElement('iframe'));
  // Taken before the mute, so storing it later wipes the mute from the record, as a tab that
  // hasn't heard of it would.
  const theirs = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '');
  theirs.state.byJid[ROOM] = { unread: 1 };
  prefs().setMute(PEER, -1);
  otherTab.contentWindow?.localStorage.setItem(STORAGE_KEY, JSON.stringify(theirs));
  const both = { [PEER]: { nickname: 'Боря', muteUntil: -1 }, [ROOM]: { unread: 1 } };
  await expect.poll(() => prefs().byJid).toEqual(both);
  // Having the mute back in memory isn't enough: it must be written again, beside the room that
  // the other tab added.
  expect(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '').state.byJid).toEqual(both);
  otherTab.remove();
});

it('leaves each account the choices that all shared in older versions', () => {
  const papa = 'papa@household.test';
  const folders = [{ id: 'a', name: 'Дом', jids: [PEER], order: 1 }];
  const byJid = { [PEER]: { pinned: true, unread: 2 } };
  // In this form only the read states were kept by account, while pins and folders were common to
  // all.
  const parkedReadStates = { [papa]: { [PEER]: { unread: 7 }, [ROOM]: { unread: 1 } } };
  const state = { account: ME, byJid, folders, parkedReadStates };
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ state }));
  const { getState } = createChatPrefs();
  getState().switchAccount(papa);
  // The pin comes from the shared choices, but the unread count is the account's own 7 and not the
  // 2 of ME.
  const ofPapa = { [PEER]: { pinned: true, unread: 7 }, [ROOM]: { unread: 1 } };
  expect(getState()).toMatchObject({ byJid: ofPapa, folders });
  getState().switchAccount(ME);
  expect(getState()).toMatchObject({ byJid, folders });
});

it('takes what it can from a record of an older version', async () => {
  const picture = 'data:image/gif;base64,R0lGODlh';
  const folders = [
    { id: 'a', name: 'Дом', jids: ['Boris@household.test/x', ''] },
    { id: 'b' },
    null,
  ];
  const byJid = { [PEER]: { wallpaper: picture, pinned: true } };
  localStorage.setItem(STORAGE_KEY, JSON.stringify({ state: { byJid, folders }, version: 0 }));
  const next = createChatPrefs();
  // The address is brought to its plain form, the empty one and the two unusable folders go, and
  // the missing order is filled in.
  expect(next.getState().folders).toEqual([{ id: 'a', name: 'Дом', jids: [PEER], order: 1 }]);
  const wallpaper = () => next.getState().get(PEER).wallpaper ?? '';
  // The picture moves out in the background after the store is created, so the entry still holds
  // the old text at first.
  await expect.poll(wallpaper).toMatch(/^picture:/);
  expect(await loadWallpaper(wallpaper())).toBe(picture);
});

it('keeps a damaged record aside before it writes a new one', async () => {
  localStorage.setItem(STORAGE_KEY, '{"state":{"byJid":');
  // Creating the store reads the broken text and copies it; the choice then writes over the
  // original.
  createChatPrefs().getState().setArchived(PEER, true);
  expect(localStorage.getItem(`${STORAGE_KEY}-damaged`)).toBe('{"state":{"byJid":');
  expect(localStorage.getItem(STORAGE_KEY)).toContain('archived');
});
