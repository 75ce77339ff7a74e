import { perAccount } from '../../chats/account';
import { findContact } from '../../chats/contact-list';
import { NS, newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import type { ChatState } from '../../chats/types';
import { mayHearOfUser } from '../../chats/unanswered';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import { appLog } from '../../platform/log';
import { getXmpp } from '../../session/runtime';
import { extractChatState } from '../receiving/stanza-readers';

const REPEAT_GAP_MS = 1500;
const TYPING_IDLE_MS = 3000;
/** How long a state is believed of somebody who says no more, and what follows. */
const STALE = {
  composing: { ms: 10_000, next: 'paused' },
  paused: { ms: 60_000, next: null },
} as const;

/** Tells the peer what the user does in one open chat. */
export interface TypingController {
  onInput(): void;
  onSend(): void;
  onBlur(): void;
  dispose(): void;
}

const lastSent = perAccount(() => new Map<string, { state: ChatState; at: number }>());

/** Never fails: nobody misses a chat state. */
export async function sendChatState(to: BareJid, state: ChatState): Promise<void> {
  const client = getXmpp();
  if (!client || !mayHearOfUser(to)) return;
  const last = lastSent().get(to);
  const now = Date.now();
  if (last?.state === state && now - last.at < REPEAT_GAP_MS) return;
  if (state === 'paused' && last?.state !== 'composing') return;
  lastSent().set(to, { state, at: now });
  try {
    const child = xml(state, { xmlns: NS.CHATSTATES });
    await client.send(xml('message', { type: 'chat', to, id: newStanzaId('cs') }, child));
  } catch (error) {
    appLog.warn('msg', 'chatstate send failed', error);
  }
}

/** Shows what the sender of a message is doing. Own devices and the own echo in a room say nothing. */
export function noteChatState(message: XmlElement, me: string): void {
  const state = extractChatState(message);
  const chat = bareJid(message.attrs.from ?? '');
  const { contacts } = useSession.getState();
  const nick = message.attrs.type === 'groupchat' && jidResource(message.attrs.from ?? '');
  const isOwnEcho = nick && nick === findContact(contacts, chat)?.mucNick;
  if (state && chat && chat !== me && !isOwnEcho) showChatState(chat, state);
}

function showChatState(chat: BareJid, state: ChatState | null): void {
  const { setChatState } = useSession.getState();
  setChatState(chat, state);
  if (state !== 'composing' && state !== 'paused') return;
  const { ms, next } = STALE[state];
  const current = () => findContact(useSession.getState().contacts, chat);
  const since = current()?.chatStateAt;
  setTimeout(() => {
    const contact = current();
    if (contact?.chatState === state && contact.chatStateAt === since) showChatState(chat, next);
  }, ms);
}

export function createTypingController(jid: BareJid): TypingController {
  let isComposing = false;
  let idle: ReturnType<typeof setTimeout> | undefined;

  function stopComposing(state: ChatState): void {
    clearTimeout(idle);
    if (isComposing) void sendChatState(jid, state);
    isComposing = false;
  }

  return {
    onInput() {
      if (!isComposing) void sendChatState(jid, 'composing');
      isComposing = true;
      clearTimeout(idle);
      idle = setTimeout(() => stopComposing('paused'), TYPING_IDLE_MS);
    },
    onSend() {
      clearTimeout(idle);
      isComposing = false;
      void sendChatState(jid, 'active');
    },
    onBlur: () => stopComposing('paused'),
    dispose: () => stopComposing('inactive'),
  };
}
