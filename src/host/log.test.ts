import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createHostLog } from './log';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'host-log-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function startHost(time: string, maxFileBytes?: number) {
  const clock = { time };
  const options = { folder, runtime: 'electron=45', openFolder: async () => '', maxFileBytes };
  return { clock, log: createHostLog({ ...options, now: () => new Date(clock.time) }) };
}

it('keeps a run in the file of its first day and adds later runs without a second header', () => {
  const { clock, log } = startHost('2026-03-01T23:59:00.000Z');
  log.main('evening');
  clock.time = '2026-03-02T00:01:00.000Z';
  log.main('morning');
  startHost('2026-03-01T23:59:30.000Z').log.write('radar', 'second run');

  expect(readdirSync(folder)).toEqual(['ruredazidar-2026-03-01.log']);
  const system = `platform=${process.platform} arch=${process.arch}`;
  expect(readFileSync(log.path(), 'utf8').split('\n')).toEqual([
    `# RuredazIdar log started 2026-03-01T23:59:00.000Z ${system} electron=45`,
    '2026-03-01T23:59:00.000Z [main] evening',
    '2026-03-02T00:01:00.000Z [main] morning',
    '2026-03-01T23:59:30.000Z [radar] second run',
    '',
  ]);
});

it('takes whole lines from the page and nothing but text', () => {
  const { log } = startHost('2026-03-01T10:00:00.000Z');
  const before = readFileSync(log.path(), 'utf8');
  for (const line of ['one\n', 'two', 3, { line: 'four' }]) log.handlers.logWrite(line);
  expect(readFileSync(log.path(), 'utf8').slice(before.length)).toBe('one\ntwo\n');
});

it('keeps the newest lines when somebody floods it, and no more than the disk can bear', () => {
  const { log } = startHost('2026-03-01T10:00:00.000Z', 1000);
  for (let line = 1; line <= 99; line++) log.handlers.logWrite(`${'a'.repeat(97)}${line}`);
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(files).toHaveLength(2);
  expect(files.join('').length).toBeLessThanOrEqual(2000);
  expect(files.join('')).toContain('a90\n');
  expect(readFileSync(log.path(), 'utf8')).toMatch(/a99\n$/);
});
