import { type BareJid, bareJid } from '../common/jid';
import { isRecord } from '../common/record';
import { useChatPrefs } from './chat-prefs';
import { newsBeganAt } from './first-look';
import { useSession } from './store';

/**
 * How far each chat was read, for another device that takes over the chats: it has missed nothing
 * itself, so there everything would pass for read, also what came during the move.
 */
export const movedReading = {
  async read() {
    const { contacts } = useSession.getState();
    return Object.fromEntries(contacts.map(({ jid }) => [jid, markOf(jid)]));
  },

  async restore(moved: unknown): Promise<void> {
    const { get, setReadState } = useChatPrefs.getState();
    for (const [address, mark] of Object.entries(isRecord(moved) ? moved : {})) {
      const jid = bareJid(address);
      if (!isRecord(mark) || get(jid).readUpToTs !== undefined) continue;
      const { id, ts } = mark;
      if (typeof ts !== 'number') continue;
      setReadState(jid, { readUpToId: typeof id === 'string' ? id : undefined, readUpToTs: ts });
    }
  },
};

function markOf(chat: BareJid) {
  const { readUpToId: id, readUpToTs: ts = newsBeganAt() } = useChatPrefs.getState().get(chat);
  return { id, ts };
}
