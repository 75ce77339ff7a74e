import { rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { UpdateState } from '../../common/bridge';
import { createInstallNote } from './installing';
import { createUpdater } from './updater';

const MINUTE_MS = 60_000;
const noteFile = join(tmpdir(), `installing-${process.pid}`);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  rmSync(noteFile, { force: true });
});

/** A service that offers, refuses and delivers what the test says. */
function makeUpdater({ running = '0.6.13' } = {}) {
  const server = { offers: null as string | null, checkFails: false, downloadFails: false };
  const network = { isOnline: true };
  const states: UpdateState[] = [];
  const calls: string[] = [];
  const installed: boolean[] = [];
  const quit = vi.fn();
  const note = (name: string) => calls.push(`${name} ${Math.round(performance.now() / 1000)}`);
  const updater = createUpdater({
    service: {
      async check() {
        note('check');
        if (server.checkFails) throw new Error('Сервер обновлений недоступен');
        return server.offers === null ? null : { version: server.offers };
      },
      async download(onProgress) {
        note('download');
        onProgress({ percent: 40.4, bytesPerSecond: 2048 });
        if (server.downloadFails) throw new Error('Обновление пришло повреждённым');
      },
      isDownloaded: () => true,
      install(isRestart) {
        installed.push(isRestart);
        return true;
      },
    },
    publish: (state) => states.push(state),
    quit,
    isOnline: () => network.isOnline,
    note: createInstallNote(noteFile, running),
    log: () => {},
  });
  const start = performance.now() / 1000;
  /** Each call so far with the second in which it came. */
  const takeCalls = () =>
    calls.splice(0).map((call) => call.replace(/\d+$/, (at) => `${Math.round(+at - start)}`));
  return { updater, server, network, states, quit, installed, takeCalls };
}

it('tries a failed download again after 1, 2 and 5 minutes, and never twice at once', async () => {
  const { updater, server, states, takeCalls } = makeUpdater();
  await vi.advanceTimersByTimeAsync(25_000);
  server.offers = '0.7.0';
  server.downloadFails = true;
  await updater.handlers.updateCheck();
  expect(await updater.handlers.updateDownload()).toMatchObject({ ok: false });
  expect(states.at(-1)).toEqual({
    status: 'error',
    message: 'Обновление пришло повреждённым. Повторим сами через 1 мин',
  });
  takeCalls();
  await vi.advanceTimersByTimeAsync(9 * MINUTE_MS);
  // Each a tenth later than its step: half of the random 20 %.
  const retries = [66, 66 + 132, 66 + 132 + 330].map((seconds) => 25 + seconds);
  expect(takeCalls()).toEqual(retries.flatMap((at) => [`check ${at}`, `download ${at}`]));

  server.downloadFails = false;
  await vi.advanceTimersByTimeAsync(11 * MINUTE_MS);
  expect(states.at(-1)).toEqual({ status: 'ready', version: '0.7.0' });
  await vi.advanceTimersByTimeAsync(60 * MINUTE_MS);
  expect(takeCalls()).toHaveLength(2);
});

it('begins again with one minute once a check has succeeded', async () => {
  const { server, states, takeCalls } = makeUpdater();
  server.checkFails = true;
  await vi.advanceTimersByTimeAsync(25_000 + 4 * MINUTE_MS);
  expect(takeCalls()).toEqual(['check 25', 'check 91', 'check 223']);
  server.checkFails = false;
  await vi.advanceTimersByTimeAsync(6 * MINUTE_MS);
  expect(states.at(-1)).toEqual({ status: 'none' });
  server.checkFails = true;
  await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
  expect(takeCalls()).toEqual(['check 553', 'check 1800']);
  expect(states.at(-1)?.message).toContain('через 1 мин');
});

it('comes back early with the network and after sleep', async () => {
  const { updater, server, network, takeCalls } = makeUpdater();
  server.checkFails = true;
  network.isOnline = false;
  await vi.advanceTimersByTimeAsync(30_000);
  network.isOnline = true;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(takeCalls()).toEqual(['check 25', 'check 43']);
  updater.handleResume();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(takeCalls()).toEqual(['check 48']);
});

it('checks when its window is looked at after ten minutes, not after five', async () => {
  const { updater, takeCalls } = makeUpdater();
  await vi.advanceTimersByTimeAsync(25_000);
  for (const _ of [5, 10]) {
    await vi.advanceTimersByTimeAsync(5 * MINUTE_MS);
    updater.handleFocus();
  }
  expect(takeCalls()).toEqual(['check 25', 'check 625']);
});

it('installs what is downloaded at every quit, and starts again only when asked to', async () => {
  const { updater, server, quit, installed } = makeUpdater();
  server.offers = '0.7.0';
  expect(updater.handlers.updateInstall()).toEqual({ ok: false, error: 'не скачано' });
  expect(updater.finish()).toBe(false);
  expect([quit.mock.calls, installed]).toEqual([[], []]);

  await updater.handlers.updateCheck();
  await updater.handlers.updateDownload();
  updater.finish();
  expect(updater.handlers.updateInstall()).toEqual({ ok: true });
  expect(quit).toHaveBeenCalledOnce();
  updater.finish();
  expect(installed).toEqual([false, true]);
});

it('says after the next start, once, that the installer has done nothing', async () => {
  const { updater, server } = makeUpdater();
  server.offers = '0.7.0';
  await updater.handlers.updateCheck();
  await updater.handlers.updateDownload();
  updater.finish();
  const stateOf = (running: string) => makeUpdater({ running }).updater.handlers.updateGetState();
  expect(stateOf('0.6.13')).toMatchObject({ message: expect.stringContaining('0.7.0') });
  expect(stateOf('0.6.13')).toEqual({ status: 'idle' });
  updater.finish();
  expect(stateOf('0.7.0')).toEqual({ status: 'idle' });
});
