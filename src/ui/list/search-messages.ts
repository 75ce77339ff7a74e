import { addressName } from '../../chats/chat-names';
import { peerIn } from '../../chats/conversation';
import { saidBy } from '../../chats/preview';
import { readableText } from '../../chats/readable-text';
import type { Contact, MessageMap } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { cutText } from '../../common/text';

const MIN_QUERY_LENGTH = 2;
const MAX_HITS = 40;
const SNIPPET_LENGTH = 70;
const SNIPPET_LEAD = 22;

export interface MessageSearchHit {
  /** Bare JID of the chat. */
  jid: BareJid;
  name: string;
  msgId: string;
  snippet: string;
  ts: number;
}

export function isMessageQuery(query: string): boolean {
  return query.trim().length >= MIN_QUERY_LENGTH;
}

/**
 * Finds a text in the messages that are loaded, the newest hit first. It ends at forty hits, so that
 * a common word in a long history costs no more than a rare one.
 */
export function searchLoadedMessages(
  query: string,
  messages: MessageMap,
  contacts: readonly Contact[],
  ownJid: BareJid | null,
  displayName: (contact: Contact, ownJid: BareJid | null) => string,
): MessageSearchHit[] {
  const wanted = query.trim().toLowerCase();
  if (!ownJid || !isMessageQuery(wanted)) return [];
  const hits: MessageSearchHit[] = [];
  for (const [key, list] of Object.entries(messages)) {
    const jid = peerIn(key, ownJid);
    if (!jid) continue;
    let name = '';
    for (const message of list) {
      const text = message.retracted ? '' : readableText(message);
      const at = text ? text.toLowerCase().indexOf(wanted) : -1;
      if (at < 0) continue;
      name ||= nameOf(jid);
      const snippet = saidBy(message, contacts, snippetAt(text, at));
      hits.push({ jid, name, msgId: message.id, snippet, ts: message.ts });
      if (hits.length === MAX_HITS) return newestFirst(hits);
    }
  }
  return newestFirst(hits);

  function nameOf(jid: BareJid): string {
    const contact = contacts.find((entry) => entry.jid === jid);
    return contact ? displayName(contact, ownJid) : addressName(jid, ownJid);
  }
}

function snippetAt(text: string, at: number): string {
  const start = Math.max(0, at - SNIPPET_LEAD);
  // Without half an emoji at either end.
  const cut = cutText(text.slice(start), SNIPPET_LENGTH).replace(/^[\uDC00-\uDFFF]/, '');
  const isCut = start + SNIPPET_LENGTH < text.length;
  return (start > 0 ? '…' : '') + cut + (isCut ? '…' : '');
}

function newestFirst(hits: MessageSearchHit[]): MessageSearchHit[] {
  return hits.toSorted((a, b) => b.ts - a.ts);
}
