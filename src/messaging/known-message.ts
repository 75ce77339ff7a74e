import { bareJid, jidResource } from '../common/jid';
import { joinStanzaIds, stableIdOf } from '../session/message-ids';
import { NS, type XmlElement } from '../session/stanza';
import { useSession } from '../session/store';
import type { ChatMessage, StanzaIdRef } from '../session/types';
import type { ParsedMessage } from './parse';
import { stanzaIdsOf } from './stanza-readers';

/** The stanza's message, if this device has opened it before. */
export function findKnown(
  peer: string,
  stanza: XmlElement,
  me: string,
  archiveId = '',
): ChatMessage | undefined {
  const { type, from = me } = stanza.attrs;
  const id = stableIdOf(stanza) || archiveId;
  const known = useSession.getState().findMessage(peer, id);
  if (known?.id !== id || known.omemoError) return undefined;
  const isSameAuthor =
    type === 'groupchat'
      ? known.mucNick === jidResource(from)
      : known.mine === (bareJid(from) === me);
  return isSameAuthor ? known : undefined;
}

/** What reading the stanza of a known message once more would give. */
export function parsedCopy(
  stanza: XmlElement,
  known: ChatMessage,
  archiveIds: StanzaIdRef[] = [],
): ParsedMessage {
  const { id, from } = stanza.attrs;
  return {
    msg: { ...known, stanzaIds: joinStanzaIds(stanzaIdsOf(stanza), archiveIds) },
    stanzaId: id,
    wantsReceipt: stanza.getChild('request', NS.RECEIPTS) !== undefined,
    fullFrom: from || known.from,
  };
}
