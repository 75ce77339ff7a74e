/*
 * Tries the commands for cabins, names, device preferences and chat against the real store,
 * without a server. Changes that would be stored answer with a refusal about storage although they
 * hold, so the tests look at both the answer and the state. Each test starts from the state the
 * store had when the module was loaded, and real time returns after each.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeSound, openCabin, rooms } from './cabin.fixture';
import {
  isChannelMuted,
  muteChannel,
  orderChannels,
  toggleHiddenNames,
  togglePinChannel,
} from './channel-prefs';
import {
  cloneChannel,
  configureChannel,
  createChannel,
  deleteChannel,
  setDisplayName,
  setHouseholdName,
} from './channels';
import { mentionsName, mergeCabinChat, sendCabinChat } from './chat';
import { claimDj, enqueueRoomFile } from './dj';
import { lobbyByChannel } from './invitations';
import { leaveRoom } from './leave';
import { DONE, NOT_ACTIVE, ROLE_TOO_LOW } from './result';
import { roomsStore } from './store';
import type { CabinChatMessage, LobbyEntry } from './types';

const untouched = rooms();
const refused = (message: string) => ({ ok: false, message });

beforeEach(() => roomsStore.setState(untouched));
afterEach(() => vi.useRealTimers());

const lastChannel = () => rooms().channels.at(-1);

it('makes, changes and deletes the household’s own cabins', async () => {
  expect(await createChannel('  ', 'voice')).toEqual(refused('Назовите каюту.'));
  // 50 letters are cut to 40, and the cabin exists in spite of the refusal, which is only about
  // storage.
  expect(await createChannel(` ${'м'.repeat(50)}`, 'watch')).toEqual(
    refused('Каюта создана, но хранилище недоступно – после перезапуска её не будет.'),
  );
  const { id = '' } = lastChannel() ?? {};
  expect(lastChannel()).toMatchObject({ name: 'м'.repeat(40), kind: 'watch', custom: true });
  // Limits are rounded and kept within 0 to 99, and NaN becomes 0. The blank name sent along
  // leaves the old one as it was.
  for (const [limit, stored] of [
    [150, 99],
    [-3, 0],
    [2.6, 3],
    [Number.NaN, 0],
  ] as const) {
    expect(await configureChannel(id, { name: ' ', limit })).toBe(DONE);
    expect(lastChannel()).toMatchObject({ name: 'м'.repeat(40), limit: stored });
  }
  await configureChannel(id, { name: 'н'.repeat(34), kind: 'voice', limit: 5, quality: '360p' });
  expect(await cloneChannel(id)).toBe(DONE);
  // The copy's suffix counts towards the 40 letters: 34 of the name leave room for six, so it
  // breaks off inside the word.
  expect(lastChannel()).toMatchObject({
    ...{ name: `${'н'.repeat(34)} (копи`, kind: 'voice', limit: 5, quality: '360p', status: '' },
  });
  // Deleting the cabin the user is in also takes him out of it. The clone is then the only own
  // cabin left, hence one more than at the start.
  openCabin({ channelId: id });
  expect(await deleteChannel(id)).toBe(DONE);
  expect(rooms().channelId).toBeNull();
  expect(rooms().channels).toHaveLength(untouched.channels.length + 1);
  expect(await configureChannel(id, { status: 'а' })).toEqual(refused('Такой каюты нет.'));

  const tooMany = refused('Не больше 20 своих кают.');
  // One own cabin is left from above, so counting from 1 adds 19 and reaches the limit of 20.
  // Creating and cloning share that limit.
  for (let count = 1; count < 20; count++) await cloneChannel('general');
  expect(await cloneChannel('general')).toEqual(tooMany);
  expect(await createChannel('одна', 'voice')).toEqual(tooMany);
  expect(rooms().channels).toHaveLength(untouched.channels.length + 20);
});

it('changes nothing of a built-in cabin but its status', async () => {
  expect(await configureChannel('general', { name: 'Наш' })).toEqual(
    refused('Готовые каюты нельзя переименовать – создайте свою или клонируйте.'),
  );
  // Roles are looked up by device. A child may set the status of a cabin, but may not rename,
  // create, clone or delete one, nor name the household.
  roomsStore.setState({ deviceId: 'tablet', roles: { tablet: 'child' } });
  expect(await configureChannel('general', { status: ' Ужинаем ' })).toBe(DONE);
  expect(rooms().channels[0]).toEqual({ ...untouched.channels[0], status: 'Ужинаем' });
  for (const command of [
    () => configureChannel('general', { name: 'Наш' }),
    () => createChannel('Наш', 'voice'),
    () => cloneChannel('general'),
    () => deleteChannel('general'),
    () => setHouseholdName('Дом'),
  ]) {
    expect(await command()).toBe(ROLE_TOO_LOW);
  }
  roomsStore.setState({ roles: { tablet: 'guest' } });
  expect(await configureChannel('general', { status: '' })).toBe(ROLE_TOO_LOW);
  roomsStore.setState({ roles: {} });
  // A built-in cabin survives its deletion and only loses what was changed: the status set above
  // is gone, and the list equals the first one.
  await deleteChannel('general');
  expect(rooms().channels).toEqual(untouched.channels);
});

it('calls the user and the household as they want, as long as the page lives', async () => {
  openCabin();
  expect(await setDisplayName(' ')).toEqual(refused('Имя не может быть пустым.'));
  // The new name holds although the answer is a refusal, and it reaches the user's entry among the
  // participants too.
  expect(await setDisplayName(' Анна ')).toMatchObject({ ok: false });
  expect(rooms()).toMatchObject({ displayName: 'Анна', participants: [{ name: 'Анна' }] });
  expect(await setHouseholdName('д'.repeat(70))).toEqual(refused('Не сохранилось на устройстве.'));
  expect(rooms().familyName).toHaveLength(60);
});

it('takes no name that nobody sees, nor one that turns what stands beside it', async () => {
  openCabin();
  // A Hangul filler and a zero-width space. `trim()` removes neither, so a name made of them would
  // pass as filled and show nothing.
  const unseen = '\u3164\u200b';
  expect(await setDisplayName(unseen)).toEqual(refused('Имя не может быть пустым.'));
  expect(await createChannel(unseen, 'voice')).toEqual(refused('Назовите каюту.'));
  await createChannel('\u202eЧердак', 'voice');
  expect(lastChannel()?.name).toBe('Чердак');
  claimDj();
  // U+202E turns the direction of the text after it, so this name would be shown as "vaw.jpg". The
  // mark is dropped and the letters stay in their real order.
  await enqueueRoomFile(await makeSound(1, '\u202egpj.wav'));
  expect(rooms().queue[0]?.name).toBe('gpj.wav');
});

it('orders and mutes the cabins for this device', async () => {
  const ids = () =>
    orderChannels(rooms().channels, rooms().channelPrefs.pinned).map(({ id }) => id);
  await togglePinChannel('cinema');
  await togglePinChannel('games');
  expect(ids()).toEqual(['games', 'cinema', 'general', 'music', 'family']);
  // Without its pin, cinema goes back to its usual place between music and family, not to the end.
  await togglePinChannel('cinema');
  expect(ids()).toEqual(['games', 'general', 'music', 'cinema', 'family']);

  // The second toggle of cinema undoes the first, so only games is left.
  for (const id of ['cinema', 'games', 'cinema']) await toggleHiddenNames(id);
  expect(rooms().channelPrefs.hiddenNames).toEqual(['games']);

  vi.useFakeTimers({ now: 1000 });
  const isMuted = (now: number) => isChannelMuted(rooms().channelPrefs, 'games', now);
  expect(isMuted(1000)).toBe(false);
  await muteChannel('games', 15);
  // 15 minutes from 1000 end at 901,000. The millisecond before is still muted, the end itself is
  // not.
  expect([900_999, 901_000].map(isMuted)).toEqual([true, false]);
  await muteChannel('games', 0);
  expect(isMuted(Number.MAX_SAFE_INTEGER)).toBe(true);
  await muteChannel('games', null);
  expect(isMuted(1000)).toBe(false);
});

it('knows who of the household is in which cabin', () => {
  const person = (name: string, channelId: string | null, lastSeen: number) =>
    ({ name, channelId, lastSeen }) as LobbyEntry;
  const lobby = [
    ...[person('Яна', 'games', 5000), person('Ёжик', 'games', 5000), person('Дима', null, 5000)],
    ...[person('Вера', 'games', 4999), person('Жора', 'music', 9000)],
  ];
  // At 20,000 whoever was seen at 5000 still counts and whoever was seen at 4999 does not, so the
  // limit is 15 seconds. A person in no cabin is left out, and names are sorted within a cabin.
  const groups = [...lobbyByChannel(lobby, 20_000)];
  expect(groups.map(([id, people]) => [id, people.map(({ name }) => name)])).toEqual([
    ['games', ['Ёжик', 'Яна']],
    ['music', ['Жора']],
  ]);
});

it('keeps the last messages of the open cabin, each once', () => {
  expect(sendCabinChat('Привет')).toBe(NOT_ACTIVE);
  openCabin();
  expect(sendCabinChat(' ')).toEqual(refused('Пустое сообщение не отправить.'));
  // The space is trimmed before the text is cut, otherwise only 1999 letters would remain.
  expect(sendCabinChat(` ${'а'.repeat(2001)}`, 'other')).toBe(DONE);
  expect(rooms().chat).toMatchObject([{ text: 'а'.repeat(2000), replyTo: 'other' }]);
  leaveRoom();
  expect(rooms().chat).toEqual([]);

  const message = (at: number, text = '') => ({ id: `${at}`, at, text }) as CabinChatMessage;
  const full = Array.from({ length: 200 }, (_, at) => message(at + 1));
  // The id follows from the time here, so the second message 7 is a duplicate and the first is
  // kept. With 201 added, the list of 200 drops message 1, and 0 is older still.
  const merged = mergeCabinChat(full, [message(201), message(7, 'again'), message(0)]);
  expect(merged).toEqual([...full.slice(1), message(201)]);
});

it('shows a new message last, also after the clock has been set back', () => {
  vi.useFakeTimers();
  openCabin();
  // These fill the list to its limit. If the clock alone decided the order, the message sent an
  // hour "earlier" would be sorted first and dropped as the oldest.
  for (let count = 0; count < 200; count++) sendCabinChat('до');
  vi.setSystemTime(Date.now() - 3_600_000);
  sendCabinChat('после');
  expect(rooms().chat.at(-1)?.text).toBe('после');
});

// Case does not matter, but the @ must not follow a letter, and the name must end where the word
// ends: a letter or an underscore after it makes it another name.
it.each([
  ['Иди сюда, @вера!', true],
  ['@Вера', true],
  ['мама@вера', false],
  ['@верандa', false],
  ['@вера_2', false],
  ['вера', false],
])('hears in %j whether Вера is called', (text, isCalled) => {
  expect(mentionsName(text, ' Вера ')).toBe(isCalled);
});

it('takes a name for what it says', () => {
  // Characters with a meaning in regular expressions stand for themselves: the dot must not match
  // any letter, and the open bracket must not break the search. A blank name is never called, even
  // by a lone @.
  expect(mentionsName('@a.b', 'a.b')).toBe(true);
  expect(mentionsName('@aXb', 'a.b')).toBe(false);
  expect(mentionsName('@(мама-папа', '(мама-папа')).toBe(true);
  expect(mentionsName('@', ' ')).toBe(false);
});
