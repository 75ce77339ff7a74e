import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { beforeAll } from 'vitest';
import { page } from 'vitest/browser';
import { figure } from '../../bench/figure';
import { enterAccount } from '../chats/account';
import { bareJid } from '../common/jid';
import { typeInto } from '../platform/testing/typing';
import { NotesScreen } from './NotesScreen';
import { accountNotes } from './notes-store';
import type { Note } from './vault';

const NOTES = 2000;
const BODY_LENGTH = 2000;
const WORDS = 'вишня сливки мука соседка калитка суббота рынок ';

/** Each leads to the next one. */
const notes = Array.from({ length: NOTES }, (_, index): Note => {
  const link = `[[Заметка ${(index + 1) % NOTES}]] `;
  const body = (link + WORDS.repeat(50)).slice(0, BODY_LENGTH);
  return { id: `note${index}`, title: `Заметка ${index}`, body, updated: index };
});

beforeAll(async () => {
  // With the graph beside them.
  await page.viewport(1180, 760);
  enterAccount(bareJid('mama@household.test'));
  await accountNotes().merge({ v: 1, notes, trash: [] });
});

/** One letter in one of many notes that all hang together. */
figure('notes.key', { value: () => typeInto(openNotes), baseline: () => typeInto(openField) });

/** The longest that anything else has to wait while somebody types and the text is kept. */
figure('notes.save', {
  value: () => waitWhileTyping(openNotes),
  baseline: () => waitWhileTyping(openField),
});

function openNotes(): () => void {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() => root.render(<NotesScreen />));
  return () => root.unmount();
}

function openField(): () => void {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.value = notes[0]?.body ?? '';
  return () => field.remove();
}

async function waitWhileTyping(open: () => () => void): Promise<number> {
  const close = open();
  // Opening is another matter.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  const longest = await longestTask(() => typeInto(() => () => {}));
  close();
  return longest;
}

/** As a timer sees it that wants to run all the time. */
async function longestTask(work: () => Promise<unknown>): Promise<number> {
  let isOver = false;
  let longest = 0;
  let last = performance.now();
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    if (!isOver) port2.postMessage(null);
  };
  port2.postMessage(null);
  await work();
  isOver = true;
  return longest;
}
