import { beforeEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import {
  findLinkDevice,
  mayLearnPin,
  ownerOf,
  rememberLinkDevice,
  settleOwner,
  useLinkBook,
} from './book';
import { type DeskId, type LinkKind, normalizeDeskId } from './desk-id';

const mama = bareJid('mama@household.test');
const papa = bareJid('papa@household.test');
const evil = bareJid('evil@household.test');
const number = (text: number) => normalizeDeskId(String(text)) as DeskId;

const hear = (
  id: DeskId,
  jid = papa,
  kind: LinkKind = 'windows',
  open = true,
  deviceId = Number(id),
) => rememberLinkDevice({ id, jid, deviceId, kind, open });
const settle = (id: DeskId, person: typeof papa, isTrue: boolean, deviceId = Number(id)) =>
  settleOwner({ id, person, deviceId }, isTrue);
const known = () => useLinkBook.getState().devices.map(({ id }) => id);

beforeEach(() => {
  localStorage.clear();
  useSession.setState({ jid: null });
  useSession.getState().setOnline(`${mama}/desk`);
});

it('finds the computer of somebody whose phone came later, also after a restart', () => {
  hear(number(100_000_001));
  hear(number(100_000_002), papa, 'android');
  // A PIN is for the other one.
  hear(number(100_000_003), papa, 'windows', false);
  const { devices } = useLinkBook.getState();
  expect(findLinkDevice(devices, papa)?.id).toBe('100000001');
  useSession.getState().setOnline(`${evil}/desk`);
  expect(known()).toEqual([]);
  useSession.getState().setOnline(`${mama}/desk`);
  expect(known()).toEqual(['100000001', '100000002', '100000003']);
});

it('leaves a known number to its owner, unless the user knows better', () => {
  const id = number(100_000_001);
  hear(id, evil);
  hear(id, papa);
  expect(ownerOf(id)?.jid).toBe(evil);
  settle(id, evil, false);
  hear(id, evil);
  expect(ownerOf(id)).toBeUndefined();
  hear(id, papa);
  settle(id, papa, true);
  hear(id, evil);
  expect(ownerOf(id)).toMatchObject({ jid: papa, isTrue: true });
});

it('lets nobody push others out of the book', () => {
  hear(number(100_000_001));
  for (let one = 0; one < 100; one++) hear(number(200_000_000 + one), evil);
  expect(known()).toContain('100000001');
  expect(known()).toHaveLength(9);
});

it('sends no PIN to a stolen phone that passes for its owner’s computer', () => {
  const [computer, phone] = [1, 2];
  const [id, own, made] = [100_000_001, 100_000_002, 100_000_003].map(number) as [
    DeskId,
    DeskId,
    DeskId,
  ];
  const mayLearn = (deviceId: number, isNamed = true, of = id) =>
    mayLearnPin({ id: of, person: papa, deviceId }, isNamed);
  hear(own, papa, 'android', false, phone);
  // As older versions have stored it.
  const { devices } = useLinkBook.getState();
  const old = { id, jid: papa, kind: 'windows', open: true, at: Date.now() } as const;
  useLinkBook.setState({ devices: [...devices, old] });
  expect(mayLearn(computer)).toBe(false);
  hear(id, papa, 'windows', true, computer);
  // Who knows only the number is asked whose it is.
  expect([mayLearn(computer), mayLearn(computer, false)]).toEqual([true, false]);

  const now = vi.spyOn(Date, 'now');
  for (const days of [0, 8]) {
    now.mockReturnValue(old.at + days * 24 * 60 * 60_000);
    for (const claimed of [id, own, made]) {
      hear(claimed, papa, 'windows', true, phone);
      expect([mayLearn(phone, true, claimed), mayLearn(computer)]).toEqual([false, true]);
    }
    expect(findLinkDevice(useLinkBook.getState().devices, papa)?.id).toBe(id);
  }
  now.mockRestore();
  // The computer has new keys, and the user knows of it.
  settle(id, papa, true, 3);
  expect([mayLearn(3, false), mayLearn(computer)]).toEqual([true, false]);
});
