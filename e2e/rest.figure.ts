import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';
import { setup } from './build';

const MEGABYTE = 1024 * 1024;
/** Longer than a window waits before it rests, and than a login has work to do. */
const UNTOUCHED_MS = 40_000;
const WATCHED_MS = 30_000;

let removeBuild = () => {};
/** What each window takes while nobody touches it; all are watched at the same time. */
const shares = new Map<string, number>();
const memoryMb = new Map<string, number>();

beforeAll(async () => {
  removeBuild = setup();
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: `papa@${server.domain}`, name: 'Папа' }]);
  const apps = new Map<string, ReturnType<typeof launch>>();
  const open = async (name: string, prepare: (page: Page) => Promise<unknown>) => {
    const app = launch({ flags: server.chromiumFlags });
    const page = await app.page();
    await page.emulateMedia({ reducedMotion: 'no-preference' });
    page.setDefaultTimeout(LIMIT.timeout);
    await prepare(page);
    apps.set(name, app);
  };
  const logIn = async (page: Page) => {
    await logInAsNew(page, 'mama', 'secret');
    await page.locator('.chat-row', { hasText: 'Папа' }).click();
    // Its caret blinks, which costs more than everything else.
    await page.locator('.composer textarea').blur();
  };
  await open('nothing', (page) => page.setContent('Ничего'));
  await open('login', (page) => page.locator('input[type=password]').waitFor());
  await open('chat', logIn);
  await open('passport', async (page) => {
    await logIn(page);
    await page.getByRole('button', { name: /, паспорт$/ }).click();
  });
  await sleep(UNTOUCHED_MS);
  await Promise.all(
    [...apps].map(async ([name, app]) => {
      const [startedAt, before] = [performance.now(), app.processorMs()];
      await sleep(WATCHED_MS);
      shares.set(name, (100 * (app.processorMs() - before)) / (performance.now() - startedAt));
      memoryMb.set(name, app.memoryBytes() / MEGABYTE);
    }),
  );
}, 300_000);

afterAll(async () => {
  await endAll();
  removeBuild();
}, 60_000);

/** The share of a core that the application takes at rest, against an empty window. */
for (const name of ['login', 'chat', 'passport']) {
  declare(`rest.${name}`, '%', shares, name);
}
declare('memory', 'MB', memoryMb, 'chat');

function declare(name: string, unit: string, watched: Map<string, number>, app: string): void {
  const read = (from: string) => () => watched.get(from) ?? Number.NaN;
  figure(name, { unit, rounds: 1, baseline: read('nothing'), value: read(app) });
}
