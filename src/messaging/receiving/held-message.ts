import type { XmlElement } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { takeChange } from './changes';
import { parseChatMessageEl } from './parse';
import { getDelayStamp } from './stanza-readers';

/** Takes in a room message that had to wait until its sender was known. */
export async function receiveHeldMessage(stanza: XmlElement): Promise<void> {
  const { jid: me, addMessage, findMessage, replaceMessage } = useSession.getState();
  if (!me) return;
  const archiveTs = getDelayStamp(stanza, me);
  const parsed = await parseChatMessageEl(stanza, { meBare: me, archiveTs });
  if (!parsed) return;
  const { msg, change } = parsed;
  const room = bareJid(stanza.attrs.from ?? '');
  if (change) {
    takeChange(room, parsed);
    return;
  }
  // A copy that anyone might have sent could not replace the placeholder, but this is the original.
  const placeholder = findMessage(room, msg.id);
  const isOpened =
    placeholder?.omemoError && !msg.omemoError && placeholder.mucNick === msg.mucNick;
  if (isOpened) replaceMessage(room, placeholder, { ...msg, ts: placeholder.ts });
  else addMessage(msg);
}
