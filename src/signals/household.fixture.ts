import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { setLocalJid } from '../session/runtime';

export const MAMA = 'mama@household.test/desk';
export const PAPA = 'papa@household.test/phone';
export const OLYA = 'olya@household.test/tablet';
export const ROOM = bareJid('family@groups.household.test');
export const OTHER_ROOM = bareJid('office@groups.household.test');

/** One page plays all parts: this is the account that is logged in from now on. */
export function actAs(jid: string): void {
  const account = bareJid(jid);
  const people = { mama: bareJid(MAMA), papa: bareJid(PAPA), olya: bareJid(OLYA) };
  const nick = account.split('@')[0];
  setLocalJid(jid);
  useSession.setState({
    jid: account,
    contacts: [ROOM, OTHER_ROOM].map((room) => ({
      jid: room,
      name: room,
      kind: 'group',
      mucNick: nick,
    })),
  });
  for (const room of [ROOM, OTHER_ROOM]) {
    for (const [name, person] of Object.entries(people)) {
      useSession.getState().setMucOccupant(room, name, true, person);
    }
    saveRoomRecipients(account, room, Object.values(people));
  }
}
