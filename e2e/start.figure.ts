import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { startHousehold } from '../server/household.mjs';
import { createHistory } from '../src/host/files/history';
import { endAll, LIMIT, launch, logInAsNew } from './app';
import { setup } from './build';

const CHATS = 200;
const MESSAGES_PER_CHAT = 500;
const PASSWORD = 'secret';
const EVENT_LOOP = fileURLToPath(new URL('./event-loop.fixture.mjs', import.meta.url));

/** What stands on the list once the newest chats are loaded; a newcomer has only the own chat. */
const LISTED = {
  mama: '.chat-row + .chat-row .chat-row-preview:not(:empty)',
  newcomer: '.chat-row',
};

type User = keyof typeof LISTED;

interface Start {
  /** From the launch to the newest chats on the list, whether the cover still lies over it or not. */
  passedMs: number;
  /** From the launch until all stored chats are in memory. */
  historyMs: number;
  pageBlockMs: number;
  hostBlockMs: number;
}

let server: Awaited<ReturnType<typeof startHousehold>>;
const homes = new Map<User, string>();
/** All figures are read from the same starts. */
const starts = new Map<string, Promise<Start>>();

let removeBuild = () => {};

beforeAll(async () => {
  removeBuild = setup();
  server = await startHousehold();
  const people = Array.from({ length: CHATS }, (_, index) => `person${index}@${server.domain}`);
  for (const user of ['mama', 'newcomer'] as const) {
    await server.addAccount(user, PASSWORD);
    homes.set(user, await logInOnce(user));
  }
  const contacts = people.map((jid) => ({ jid }));
  await server.addContacts('mama', contacts);
  await fillHistory(join(homes.get('mama') ?? '', 'RuredazIdar'), people);
}, 300_000);
afterAll(async () => {
  await endAll();
  await server.stop();
  removeBuild();
}, 60_000);

for (const [name, pick] of [
  ['start', ({ passedMs }: Start) => passedMs],
  ['start.history', ({ historyMs }: Start) => historyMs],
  ['start.page', ({ pageBlockMs }: Start) => pageBlockMs],
  ['start.host', ({ hostBlockMs }: Start) => hostBlockMs],
] as const) {
  const rounds = { mama: 0, newcomer: 0 };
  const next = async (user: User) => pick(await nthStart(user, rounds[user]++));
  figure(name, { rounds: 3, baseline: () => next('newcomer'), value: () => next('mama') });
}

function nthStart(user: User, round: number): Promise<Start> {
  const name = `${user} ${round}`;
  const running = starts.get(name) ?? start(homes.get(user) ?? '', LISTED[user]);
  starts.set(name, running);
  return running;
}

async function start(home: string, listed: string): Promise<Start> {
  // Otherwise the port of the last run would be taken for that of this one.
  rmSync(join(home, 'RuredazIdar', 'Chromium', 'DevToolsActivePort'), { force: true });
  const env = { NODE_OPTIONS: `--import=${EVENT_LOOP}` };
  const loads = () => app.log().split('local bulk load').length;
  const startedAt = performance.now();
  const app = launch({ home, flags: server.chromiumFlags, env });
  const loadsBefore = loads();
  const loaded = (async () => {
    while (loads() === loadsBefore) await sleep(50);
    return performance.now() - startedAt;
  })();
  const page = await app.page();
  await page.waitForSelector(listed, { timeout: LIMIT.timeout });
  const passedMs = performance.now() - startedAt;
  const historyMs = await loaded;
  const pageBlockMs = await longestTask(page);
  await app.quit();
  const hostBlockMs = Number(readFileSync(join(home, 'longest-block'), 'utf8'));
  return { passedMs, historyMs, pageBlockMs, hostBlockMs };
}

function longestTask(page: Page): Promise<number> {
  return page.evaluate(
    () =>
      new Promise((resolve) => {
        const observer = new PerformanceObserver((list) => {
          resolve(Math.max(...list.getEntries().map(({ duration }) => duration)));
        });
        observer.observe({ type: 'longtask', buffered: true });
      }),
  );
}

/** Leaves a home whose next launch logs in by itself. */
async function logInOnce(user: string): Promise<string> {
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  await logInAsNew(page, user, PASSWORD);
  while (!app.log().includes('OMEMO_READY')) await sleep(100);
  await app.quit();
  return app.home;
}

async function fillHistory(folder: string, people: readonly string[]): Promise<void> {
  const { handlers, settled } = createHistory({ folder, log: () => undefined });
  const me = `mama@${server.domain}`;
  for (const [chat, peer] of people.entries()) {
    const messages = Array.from({ length: MESSAGES_PER_CHAT }, (_, index) => {
      const mine = index % 2 === 0;
      const id = `message-${chat}-${index}`;
      return {
        id,
        originId: id,
        stanzaIds: [{ by: me, id: `archive-${chat}-${index}` }],
        from: mine ? me : peer,
        to: mine ? peer : me,
        body: `Купи, пожалуйста, хлеба и молока, а вечером пойдём гулять. ${index}`,
        ts: Date.now() - (MESSAGES_PER_CHAT - index) * 60_000 - chat * 3_600_000,
        mine,
        receipt: mine ? 'displayed' : undefined,
        encrypted: true,
        mediaKind: 'text',
      };
    });
    await handlers.historyPut(me, [me, peer].sort().join('|'), messages);
  }
  await settled();
}
