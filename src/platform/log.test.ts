import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PlatformBridge } from '../common/bridge';
import { appLog } from './log';

const hostLines: string[] = [];

beforeEach(() => {
  const host: Partial<PlatformBridge> = {
    platform: 'win32',
    logWrite: (line) => hostLines.push(line),
  };
  Object.assign(globalThis, { ruredazidar: host });
  appLog.clear();
  hostLines.length = 0;
});

afterEach(() => appLog.setMinLevel('trace'));

it('lets no secret through to the ring, the console or the host', () => {
  const printed = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const stanza = '<message><body xml:lang="ru">СЕКРЕТ</body></message>';
  appLog.warn('xmpp', `got ${stanza}`, new Error('password=СЕКРЕТ'), {
    list: [{ text: 'СЕКРЕТ' }],
  });
  const seen = [appLog.getText(), hostLines.join(), JSON.stringify(printed.mock.calls)];
  for (const text of seen) {
    expect(text).toContain('password=[redacted]');
    expect(text).not.toContain('СЕКРЕТ');
  }
  expect(hostLines[0]).toMatch(/^\S+Z #000002 \[WARN\] \[xmpp\] got <message><body>\[redacted\]/);
});

it('keeps the last 5000 entries and drops what lies below the level', () => {
  // Five thousand printed lines take longer than everything else here.
  vi.spyOn(console, 'info').mockImplementation(() => undefined);
  appLog.setMinLevel('info');
  for (let index = 0; index < 5000; index++) appLog.info('app', `line ${index}`);
  appLog.debug('app', 'too quiet');
  const buffer = appLog.getBuffer();
  expect([buffer.length, buffer[0]?.msg, buffer.at(-1)?.msg]).toEqual([
    5000,
    'line 0',
    'line 4999',
  ]);
  expect(hostLines.at(-1)).toContain('#005002 ');
});

it('keeps only the beginning of what is very long', () => {
  appLog.info('xmpp', 'stanza', { id: 'x'.repeat(200_000), ...Array(9999).fill('y') });
  expect(appLog.getText().length).toBeLessThan(10_000);
  expect(hostLines.at(-1)?.length).toBeLessThan(10_000);
});

it('logs any value: cycles, buffers and big integers', () => {
  const cycle: Record<string, unknown> = {};
  cycle.self = cycle;
  appLog.info('app', 'odd', cycle, { bytes: new Uint8Array(32), big: 5n }, undefined);
  appLog.info('app', 'one', cycle);
  const [several, one] = appLog.getBuffer().slice(-2);
  expect(several?.data).toBeDefined();
  expect(one?.data).toBe('[object Object]');
  appLog.info('app', 'plain', { bytes: new Uint8Array(32), big: 5n });
  expect(appLog.getBuffer().at(-1)?.data).toEqual({ bytes: 'Uint8Array(32)', big: '5' });
});
