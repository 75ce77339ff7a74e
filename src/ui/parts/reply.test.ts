import { expect, it } from 'vitest';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { useReply } from './reply';

const ROOM = bareJid('family@groups.household.test');
const ANNA = bareJid('anna@household.test');

it('answers in a room what the room itself has named, not its sender', () => {
  const { setReply } = useReply.getState();
  const said: ChatMessage = { id: 'm1', from: ROOM, to: ANNA, mine: false, body: 'Чай?', ts: 1 };
  const stanzaIds = [{ by: ROOM, id: 'room-1' }];
  const cases: [Partial<ChatMessage>, string][] = [
    [{ mucNick: 'papa', stanzaIds }, 'room-1'],
    [{ mucNick: 'anna', stanzaIds, mine: true, from: ANNA, to: ROOM }, 'room-1'],
    [{ mucNick: 'papa' }, 'm1'],
    [{ from: bareJid('papa@household.test'), stanzaIds: [{ by: ANNA, id: 'own-1' }] }, 'm1'],
  ];
  for (const [fields, id] of cases) {
    setReply({ ...said, ...fields });
    expect(useReply.getState().reply?.id).toBe(id);
  }
});
