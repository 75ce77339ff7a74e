/*
 * Measures what it costs to append one message to a stored chat of 50,000, first as the longest
 * block of the event thread, then as the time until the answer. The list is filled once before the
 * rounds, and each round makes it one message longer. Every edit needs the count and state that
 * the one before it left, so edits must run one after another.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll } from 'vitest';
import { figure, timed } from '../../../bench/figure';
import { createHistory } from './history';

const LONG_CHAT = 50_000;
const ACCOUNT = 'mama@household.test';
const CHAT = `${ACCOUNT}|papa@household.test`;

const folder = mkdtempSync(join(tmpdir(), 'history-figure-'));
const { handlers } = createHistory({ folder, log: () => undefined });
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const message = (index: number) => ({
  id: `message-${index}`,
  stanzaIds: [{ by: ACCOUNT, id: `archive-${index}` }],
  from: 'papa@household.test/phone',
  to: ACCOUNT,
  body: `Купи, пожалуйста, хлеба и молока, а вечером пойдём гулять. ${index}`,
  ts: 1_700_000_000_000 + index * 60_000,
  mine: false,
  encrypted: true,
  authenticatedSender: 'papa@household.test',
});

/**
 * Both the length of the stored list and the index of the next message, so an edit at this place
 * appends.
 */
let count = 0;
let state: string | null = null;

/** One change of the stored list, as the page sends it. */
async function add(messages: unknown[]): Promise<void> {
  const text = JSON.stringify(messages);
  const edit = { state, at: count, remove: 0, messages: text, part: 0, parts: 1 };
  const answer = await handlers.historyEdit(ACCOUNT, CHAT, edit);
  if (!answer.ok) throw new Error(answer.error);
  count += messages.length;
  state = answer.state;
}

/** The longest time for which the event thread did nothing else. */
async function longestBlock(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let turn = performance.now();
  let isWorking = true;
  // Calls itself once per turn of the event loop, so the gap between two calls is the time that a
  // turn took. Work that blocks for 30 ms between them shows up as a gap of at least 30 ms.
  function nextTurn(): void {
    const now = performance.now();
    longest = Math.max(longest, now - turn);
    turn = now;
    if (isWorking) setImmediate(nextTurn);
  }
  nextTurn();
  await work();
  // Ends the chain of turns, which would otherwise run on into the later rounds.
  isWorking = false;
  return longest;
}

beforeAll(() => add(Array.from({ length: LONG_CHAT }, (_, index) => message(index))));

figure('history.append', {
  rounds: 15,
  /** What an idle thread shows here and now. */
  baseline: () => longestBlock(() => sleep(50)),
  // The message is made before add raises the count, so its index is its place in the list.
  value: () => longestBlock(() => add([message(count)])),
});

figure('history.append.time', {
  rounds: 15,
  /** One line that survives a power cut, in a file of its own. */
  baseline: () => timed(() => appendFile(join(folder, 'line'), 'a line', { flush: true })),
  value: () => timed(() => add([message(count)])),
});
