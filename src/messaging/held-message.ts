import { bareJid } from '../common/jid';
import type { XmlElement } from '../session/stanza';
import { useSession } from '../session/store';
import { applyAuthenticatedCorrection, applyAuthenticatedRetraction } from './authentic-actions';
import { parseChatMessageEl } from './parse';

/** Takes in a room message that had to wait until its sender was known. */
export async function receiveHeldMessage(stanza: XmlElement): Promise<void> {
  const { jid, addMessage } = useSession.getState();
  if (!jid) return;
  const parsed = await parseChatMessageEl(stanza, { meBare: bareJid(jid) });
  if (!parsed) return;
  const { msg, correction, retraction } = parsed;
  const room = bareJid(stanza.attrs.from ?? '');
  if (correction) applyAuthenticatedCorrection(room, correction.replaceId, msg);
  else if (retraction) applyAuthenticatedRetraction(room, retraction.targetId, msg);
  else addMessage(msg);
}
