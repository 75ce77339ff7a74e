/*
 * Checks who may do what in the household: roles, moderation, invitations and cabin passwords.
 * Every test starts from the state the store had on loading, on a device called `mine`; those that
 * need a cabin open it themselves. Saving fails in this environment, so several commands are
 * expected to report that although the state has changed.
 */
import { beforeEach, expect, it } from 'vitest';
import { makePerson, openCabin, rooms } from './cabin.fixture';
import { channelLinkText, inviteToChannel, roomsInviteText } from './invitations';
import { leaveRoom } from './leave';
import {
  clearChannelPassword,
  hasChannelPassword,
  makePasswordRecord,
  passwordValid,
  setChannelPassword,
} from './passwords';
import { DONE, NOT_ACTIVE, ROLE_TOO_LOW } from './result';
import { assignRole, canModerate, hasRoomPermission, requestModeration, roleOf } from './roles';
import { roomsStore } from './store';
import type { LobbyEntry, RoomRole } from './types';

/**
 * Taken once, before any test has touched the store.
 */
const untouched = rooms();
const refused = (message: string) => ({ ok: false, message });

beforeEach(() => roomsStore.setState({ ...untouched, deviceId: 'mine' }));

it('makes everybody an owner until somebody gives a role', async () => {
  // `constructor` exists on every plain object; looking it up must not find the inherited one. It
  // is asked again below, once there are roles, and must then give a guest.
  expect([roleOf({}, ''), roleOf({}, 'constructor')]).toEqual(['owner', 'owner']);
  const ownLoss = refused('Владелец не может снять с себя роль.');
  expect(await assignRole('mine', 'adult')).toEqual(ownLoss);
  // The refusal concerns only the saving: the role is given all the same, and the giver is entered
  // as an owner.
  expect(await assignRole('hers', 'adult')).toEqual(refused('Роли сменились, но не сохранились.'));
  const { roles } = rooms();
  expect(roles).toEqual({ mine: 'owner', hers: 'adult' });
  expect(['hers', 'his', 'constructor'].map((id) => roleOf(roles, id))).toEqual([
    ...['adult', 'guest', 'guest'],
  ]);
  await assignRole('mine', 'owner');
  expect(await assignRole('mine', null)).toEqual(ownLoss);
  await assignRole('hers', null);
  // The key is gone rather than set to null, so she counts as a guest from now on.
  expect(rooms().roles).toEqual({ mine: 'owner' });
  // The same store seen from another device: without an entry it is a guest and may not even
  // invite.
  roomsStore.setState({ deviceId: 'his' });
  expect(await assignRole('his', 'owner')).toBe(ROLE_TOO_LOW);
  expect(hasRoomPermission('invite')).toBe(false);
});

// The columns are the case, the roles, who acts, on whom, and whether that is allowed. The second
// and third rows differ on purpose: while there are no roles everybody is an owner and yet may be
// moderated, but an owner by name may not.
it.each<[string, Record<string, RoomRole>, string, string, boolean]>([
  ['their own device', {}, 'a', 'a', false],
  ['another one without roles', {}, 'a', 'b', true],
  ['an owner', { a: 'owner', b: 'owner' }, 'a', 'b', false],
  ['a child', { a: 'adult', b: 'child' }, 'a', 'b', true],
  ['a guest, as a child', { a: 'child' }, 'a', 'b', false],
])('says whether somebody may moderate %s', (_whom, roles, actor, target, isAllowed) => {
  expect(canModerate(roles, actor, target)).toBe(isAllowed);
});

it('moderates who is here, and invites who is there', () => {
  openCabin({}, [makePerson('boris')]);
  expect(requestModeration('boris', 'mute')).toBe(DONE);
  expect(requestModeration('vera', 'mute')).toEqual(refused('Этого участника уже нет в каюте.'));
  roomsStore.setState({
    roles: { mine: 'owner', "boris's": 'owner' },
    lobby: [{ peerId: 'vera' } as LobbyEntry],
  });
  expect(requestModeration('boris', 'mute')).toBe(ROLE_TOO_LOW);

  expect(inviteToChannel('vera')).toBe(DONE);
  expect(inviteToChannel('dima')).toEqual(refused('Этого человека уже нет в сети.'));
  // A cabin that doesn't exist is answered like none being open.
  expect(inviteToChannel('vera', 'nowhere')).toEqual(refused('Сначала войдите в каюту.'));
  leaveRoom();
  expect(inviteToChannel('vera')).toEqual(refused('Сначала войдите в каюту.'));
});

it('closes the open cabin for a while, and never shows the password', async () => {
  expect(await setChannelPassword('secret', '1h')).toBe(NOT_ACTIVE);
  openCabin();
  expect(await setChannelPassword('', '1h')).toEqual(refused('Пароль не может быть пустым'));
  const before = Date.now();
  expect(await setChannelPassword('secret', '24h')).toEqual(
    refused('Хранилище недоступно: пароль не сохранился.'),
  );
  const { music } = rooms().passwords;
  // `toEqual` would fail on further fields, so this also proves that neither hash nor salt reaches
  // the shared state.
  expect(music).toEqual({ setBy: 'Гость', expiresAt: expect.any(Number) });
  // The -4 allows a difference of less than 5000 ms, enough for the time the hashing takes.
  expect((music?.expiresAt ?? 0) - before).toBeCloseTo(86_400_000, -4);
  expect([hasChannelPassword('music'), hasChannelPassword('games')]).toEqual([true, false]);
  expect(await clearChannelPassword()).toBe(DONE);
  expect(rooms().passwords).toEqual({});
});

it('salts each password anew, and lets it end on time', async () => {
  const make = () => makePasswordRecord('secret', '1h', 'Анна', 1000);
  const [first, second] = [await make(), await make()];
  expect(first.hash).toMatch(/^[\da-f]{64}$/);
  expect(first.salt).toMatch(/^[\da-f]{24}$/);
  expect([first.hash, first.salt]).not.toEqual([second.hash, second.salt]);
  // One hour from 1000 ends at 3,601,000, and that very millisecond is already too late.
  expect([3_600_999, 3_601_000].map((now) => passwordValid(first, now))).toEqual([true, false]);
});

it('tells others the way to the household', () => {
  const server = { url: 'wss://dom.test', space: 'дом' };
  expect(roomsInviteText(server, '').split('\n')).toEqual([
    'Приглашение в семью «дом» в Orvanta.',
    'Откройте Orvanta → Dezad → «Сервер Dezad» и укажите:',
    'адрес wss://dom.test, семья дом.',
    'Ключ и секрет сервера скажет тот, кто приглашает (в сообщении их нет).',
  ]);
  expect(roomsInviteText(server, 'Ивановы')).toContain('«Ивановы»');
  expect(roomsInviteText(null, 'Ивановы')).toMatch(/^Dezad пока работает только на этом/);
  // No cabin is opened here; the channel is one the store has from the beginning.
  const [general] = rooms().channels;
  if (!general) throw new Error('no cabin');
  expect(channelLinkText(server, general)).toBe(
    'Каюта «Общий» · семья дом · wss://dom.test · каюта general',
  );
  expect(channelLinkText(null, general)).toBe('Каюта «Общий» (только на этом устройстве)');
});
