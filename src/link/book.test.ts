import { beforeEach, expect, it } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { findLinkDevice, ownerOf, rememberLinkDevice, settleOwner, useLinkBook } from './book';
import { type DeskId, type LinkKind, normalizeDeskId } from './desk-id';

const mama = bareJid('mama@household.test');
const papa = bareJid('papa@household.test');
const evil = bareJid('evil@household.test');
const number = (text: number) => normalizeDeskId(String(text)) as DeskId;

const hear = (id: DeskId, jid = papa, kind: LinkKind = 'windows', open = true) =>
  rememberLinkDevice({ id, jid, kind, open });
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
  expect(known()).toEqual(['100000003', '100000002', '100000001']);
});

it('leaves a known number to its owner, unless the user knows better', () => {
  const id = number(100_000_001);
  hear(id, evil);
  hear(id, papa);
  expect(ownerOf(id)?.jid).toBe(evil);
  settleOwner(id, evil, false);
  hear(id, evil);
  expect(ownerOf(id)).toBeUndefined();
  hear(id, papa);
  settleOwner(id, papa, true);
  hear(id, evil);
  expect(ownerOf(id)).toMatchObject({ jid: papa, isTrue: true });
});

it('lets nobody push others out of the book', () => {
  hear(number(100_000_001));
  for (let one = 0; one < 100; one++) hear(number(200_000_000 + one), evil);
  expect(known()).toContain('100000001');
  expect(known()).toHaveLength(9);
});
