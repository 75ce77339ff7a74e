import { expect, it } from 'vitest';
import { NS, xml } from '../chats/stanza';
import { bareJid } from '../common/jid';
import { senderInRoom } from './room-sender';

const ROOM = bareJid('family@groups.household.test');

it('believes the archive about who wrote, and never the writer', () => {
  const claim = (jid: string) => xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid }));
  const sender = (...children: ReturnType<typeof claim>[]) =>
    senderInRoom(
      xml('message', { type: 'groupchat', from: `${ROOM}/Папа` }, children),
      (room, nick) => (room === ROOM && nick === 'Папа' ? bareJid('olya@household.test') : null),
    );
  const forged = claim('mama@household.test');
  const archived = claim('Papa@household.test/phone');
  const repeated = xml('delay', { xmlns: NS.DELAY, from: ROOM });
  expect(sender(forged)).toBe('olya@household.test');
  expect(sender(repeated)).toBe('olya@household.test');
  expect(sender(forged, archived, repeated)).toBe('papa@household.test');
});
