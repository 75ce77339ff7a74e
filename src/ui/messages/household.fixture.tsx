// For tests and figures: an open chat in a page of the usual size.
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { page } from 'vitest/browser';
import { useChatPrefs } from '../../chats/chat-prefs';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage, Contact } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { QuestionHost } from '../../kit/QuestionDialog';
import { applyShellDataset } from '../../platform/detect';
import { followLook } from '../../platform/look';
import { ChatPane } from '../chat/ChatPane';
import { openChat } from '../parts/chat-view';

export const ME = bareJid('anna@household.test');
export const PEER = bareJid('boris@household.test');

const WORDS = 'утром вечером дома на даче чай пирог кот ключи молоко завтра приедем бабушка'.split(
  ' ',
);
const MINUTE_MS = 60_000;

/** A message of a length of its own, a few minutes after the one before it. */
export function makeMessage(number: number, fields: Partial<ChatMessage> = {}): ChatMessage {
  const mine = fields.mine ?? number % 3 === 0;
  const length = 1 + ((number * 17) % 23) * ((number * 7) % 5);
  const words = Array.from({ length }, (_, at) => WORDS[(number + at * at) % WORDS.length]);
  return {
    id: `m${number}`,
    from: mine ? ME : PEER,
    to: mine ? PEER : ME,
    body: words.join(' '),
    ts: Date.parse('2024-05-15T12:00:00') + number * 3 * MINUTE_MS,
    mine,
    encrypted: true,
    receipt: mine ? 'displayed' : undefined,
    ...fields,
  };
}

export function makeMessages(first: number, count: number): ChatMessage[] {
  return Array.from({ length: count }, (_, at) => makeMessage(first + at));
}

/** Puts the messages into the store as if they had been loaded from the disk; the last are unread. */
export function fillChat(
  messages: ChatMessage[],
  { unread = 0, ...contact }: Partial<Contact> = {},
  me = ME,
): void {
  const { reset, setOnline, setContacts } = useSession.getState();
  reset();
  setOnline(`${me}/desk`);
  const lastRead = messages.filter(({ mine }) => !mine).at(-1 - unread);
  useChatPrefs.setState({ byJid: { [PEER]: { readUpToId: lastRead?.id } } });
  setContacts([{ jid: PEER, name: 'Боря', mamLoaded: true, ...contact }]);
  useSession.setState({ messages: { [conversationKey(me, PEER)]: messages } });
}

export async function preparePage(): Promise<void> {
  await page.viewport(900, 700);
  applyShellDataset();
  followLook(document.documentElement);
}

/** Opens the chat; gives its end. */
export function drawChat(): () => void {
  openChat(PEER);
  return drawAgain();
}

/** Draws the chat that is open, as after a look at another screen. */
export function drawAgain(): () => void {
  const element = document.body.appendChild(document.createElement('div'));
  element.style.height = '700px';
  const root = createRoot(element);
  flushSync(() =>
    root.render(
      <>
        <ChatPane />
        <QuestionHost />
      </>,
    ),
  );
  return () => {
    root.unmount();
    element.remove();
  };
}

/** Resolves after the next frame has been laid out, corrected and painted. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}
