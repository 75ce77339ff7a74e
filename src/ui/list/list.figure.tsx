import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { beforeAll } from 'vitest';
import { page } from 'vitest/browser';
import { figure, timed } from '../../../bench/figure';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bareJid } from '../../common/jid';
import { followLook } from '../../platform/look';
import { ChatList } from './ChatList';

const ME = bareJid('anna@household.test');
const CHATS = 200;
const MESSAGES = 50_000;
const REPEATS = 20;

const peers = Array.from({ length: CHATS }, (_, index) => bareJid(`peer${index}@household.test`));
let clock = Date.now() - MESSAGES;

beforeAll(async () => {
  await page.viewport(1180, 760);
  followLook(document.documentElement);
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts(peers.map((jid) => ({ jid, name: `Человек ${jid}`, lastTs: ++clock })));
  const lists = peers.map((peer) => [
    conversationKey(ME, peer),
    Array.from({ length: MESSAGES / CHATS }, () => makeMessage(peer)),
  ]);
  // The last two alone answer to the searches, so that every message is looked at.
  const last = conversationKey(ME, peers.at(-1) ?? ME);
  const answers = ['Видели зайцев', 'Видели зайцев и зайчат'].map((body) => ({
    ...makeMessage(ME),
    body,
  }));
  useSession.setState({ messages: { ...Object.fromEntries(lists), [last]: answers } });
  const element = document.body.appendChild(document.createElement('div'));
  element.style.cssText = 'display: grid; height: 760px; width: 280px';
  flushSync(() => createRoot(element).render(<ChatList />));
});

/** From a message's arrival to a list in its new order, laid out. */
figure('list.incoming', {
  rounds: 15,
  value: () =>
    perRepeat((repeat) => {
      const message = makeMessage(peers[(repeat * 37) % CHATS] ?? ME);
      flushSync(() => useSession.getState().addMessage(message));
    }),
  baseline() {
    const rows = document.createElement('div');
    rows.append(...peers.map(plainRow));
    document.body.append(rows);
    return perRepeat((repeat) => {
      const row = rows.children[(repeat * 37) % CHATS];
      if (row) rows.prepend(row);
    }).finally(() => rows.remove());
  },
});

/** From one more letter to the answer on the screen, when every message must be looked at. */
figure('search.key', {
  rounds: 9,
  async value() {
    const field = page.getByRole('searchbox').element() as HTMLInputElement;
    await type(field, 'зай');
    const passedMs = await timed(() => type(field, 'зайч'));
    await type(field, '');
    return passedMs;
  },
  baseline() {
    const bodies = Object.values(useSession.getState().messages).flatMap((list) =>
      list.map(({ body }) => body),
    );
    return timed(() => bodies.filter((body) => body.toLowerCase().includes('зайч')));
  },
});

async function perRepeat(action: (repeat: number) => void): Promise<number> {
  const all = await timed(() => {
    for (let repeat = 0; repeat < REPEATS; repeat++) {
      action(repeat);
      document.body.getBoundingClientRect();
    }
  });
  return all / REPEATS;
}

function plainRow(text: string): HTMLElement {
  const row = document.createElement('p');
  row.textContent = text;
  return row;
}

/** Types as a person does, and waits for what it changes. */
async function type(field: HTMLInputElement, text: string): Promise<void> {
  const setValue = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set;
  setValue?.call(field, text);
  const shown = new Promise((resolve) => {
    const rows = document.querySelector('.chat-list-rows');
    const observer = new MutationObserver(() => {
      observer.disconnect();
      resolve(undefined);
    });
    if (rows) observer.observe(rows, { subtree: true, childList: true, characterData: true });
  });
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await shown;
}

function makeMessage(peer: string): ChatMessage {
  const ts = ++clock;
  return {
    id: `message-${ts}`,
    from: peer,
    to: ME,
    body: `Сообщение ${ts}: купи, пожалуйста, хлеб и молоко по дороге домой`,
    ts,
    mine: false,
  };
}
