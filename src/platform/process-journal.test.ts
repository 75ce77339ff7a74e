/*
 * Checks what the journal reads from storage, what it writes back, and the report it makes of a
 * running process. The journal's state lives as long as the module and is loaded once, so the
 * first test must fill the storage before it calls the journal.
 */
import { expect, it } from 'vitest';
import { flushDelayedWrites } from './delayed-write';
import {
  beginProcess,
  finishProcess,
  getProcess,
  noteProcessStep,
  processReportText,
  STEP_MARKS,
  subscribeProcessJournal,
} from './process-journal';

const KEY = 'orvanta.omemo.diagnostics.v1';
const DAY_MS = 24 * 3_600_000;

it('keeps what has happened to messages for a week, and never a file’s key', () => {
  // Every plain object inherits a member named constructor, so a careless lookup would accept that
  // kind. The bare string is no step at all.
  const steps = [
    { at: Date.now(), kind: 'error', text: 'Не вышло: https://household.test/secret' },
    { at: Date.now(), kind: 'constructor', text: 'нет такого' },
    'чепуха',
  ];
  const stored = (id: string, ageMs: number) => ({ id, startedAt: Date.now() - ageMs, steps });
  const entries = [stored('omemo:new', DAY_MS), stored('omemo:old', 8 * DAY_MS), stored('x', 0)];
  localStorage.setItem(KEY, JSON.stringify([...entries, null]));
  expect(getProcess('omemo:new')).toMatchObject({
    title: 'Расшифровка сообщения',
    steps: [{ text: 'Не вышло: [private URL]' }],
    ok: false,
  });
  expect([getProcess('omemo:old'), getProcess('x')]).toEqual([undefined, undefined]);

  for (const id of ['media:aesgcm://household.test/file#key', 'omemo:1']) {
    beginProcess(id, 'Расшифровка');
    finishProcess(id, true);
  }
  // Writes are delayed, so the test forces them instead of waiting.
  flushDelayedWrites();
  const ids = JSON.parse(localStorage.getItem(KEY) ?? '').map(({ id }: { id: string }) => id);
  expect(ids).toEqual(['omemo:new', 'omemo:1']);
});

it('gives a report to copy, also of a process that never ends', () => {
  expect(processReportText('omemo:none')).toContain('Процесс не найден');
  let told = 0;
  const stop = subscribeProcessJournal(() => {
    told += 1;
    throw new Error('a watcher that fails');
  });
  beginProcess('omemo:2', 'Расшифровка');
  // Of 70 steps, 60 are kept, the next becomes the overflow note, and nine vanish without telling
  // anybody.
  for (let step = 0; step < 70; step++) noteProcessStep('omemo:2', 'ok', 'Шаг', `${step}`);
  stop();
  const lines = processReportText('omemo:2').split('\n');
  expect(lines[3]).toBe(`${STEP_MARKS.ok}   +0.0с  Шаг - 0`);
  expect(lines.slice(-3, -2)[0]).toContain('слишком много');
  // Three lines of heading, 61 steps and two closing lines make 66; one beginning and 61 steps
  // make 62 calls, although the watcher throws each time.
  expect([lines.length, told]).toEqual([66, 62]);
});
