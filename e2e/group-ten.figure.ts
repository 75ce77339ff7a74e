import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { preview } from 'vite';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { findChromium, QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, openChat, startServer } from './app';
import { APP_FOLDER, setup } from './build';

const OTHERS = 9;
const WATCHED_MS = 15_000;
/** A window that nobody touches comes to rest after ten seconds. */
const TOUCHED_EVERY_MS = 5_000;

let removeBuild = () => {};
let others: Browser | undefined;
let touched: Page | undefined;
/** What the application has taken of a core while the plain connections were watched. */
let share = Number.NaN;
let apps: ReturnType<typeof launch>[] = [];

beforeAll(async () => {
  removeBuild = setup();
  const users = Array.from({ length: OTHERS + 1 }, (_, index) => `cousin${index}`);
  const server = await startServer(users);
  const people = users.map((user) => ({ user, name: user }));
  await server.addCircle('Семья', people);
  const site = await preview({
    configFile: false,
    root: APP_FOLDER,
    logLevel: 'silent',
    preview: { host: 'localhost', port: 0 },
  });
  const browser = await chromium.launch({
    executablePath: findChromium() ?? undefined,
    args: [...QUIET_BROWSER_FLAGS, ...server.chromiumFlags],
  });
  others = browser;
  const openOther = async () => {
    const page = await browser.newPage({ reducedMotion: 'reduce' });
    await page.goto(site.resolvedUrls?.local[0] ?? '');
    return page;
  };
  apps = [0, 1].map(() => launch({ flags: server.chromiumFlags }));
  const [own, plain] = await Promise.all(apps.map((app) => app.page()));
  if (!own || !plain) throw new Error('nothing has started');
  // As people see it.
  await own.emulateMedia({ reducedMotion: 'no-preference' });

  const pages = [own, ...(await Promise.all(Array.from({ length: OTHERS }, openOther)))];
  await Promise.all(
    pages.map(async (page, index) => {
      page.setDefaultTimeout(3 * LIMIT.timeout);
      await logInAsNew(page, users[index] ?? '', 'secret');
      await openChat(page, 'Семья');
      await doAsAsked(page);
    }),
  );
  for (const page of pages) await press(page, /^Войти в звонок/);
  for (const page of pages)
    await page
      .locator('.call-people .active')
      .nth(OTHERS - 1)
      .waitFor();
  // This side talks, and the others listen.
  for (const page of pages.slice(1)) await press(page, 'Выключить микрофон');
  await connectPlainly(plain, await openOther());
  await site.close();
  touched = own;
}, 600_000);

afterAll(async () => {
  await others?.close();
  await endAll();
  removeBuild();
}, 60_000);

/**
 * The share of a core that a talk with nine others takes while somebody looks at it and moves the mouse,
 * against nine connections that are heard.
 */
figure('group.ten', {
  unit: '%',
  rounds: 3,
  async baseline() {
    const before = apps.map((app) => app.processorMs());
    for (let passedMs = 0; passedMs < WATCHED_MS; passedMs += TOUCHED_EVERY_MS) {
      await touched?.mouse.move(300, 300 + passedMs / 1000);
      await sleep(TOUCHED_EVERY_MS);
    }
    const [own = 0, plain = 0] = apps.map((app, index) => app.processorMs() - (before[index] ?? 0));
    share = (100 * own) / WATCHED_MS;
    return (100 * plain) / WATCHED_MS;
  },
  value: () => share,
});

const press = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name }).first().click();

async function connectPlainly(near: Page, far: Page): Promise<void> {
  for (const page of [near, far]) {
    await page.setContent('Ничего');
    await page.evaluate(preparePlainPage, page === near);
  }
  const describe = (page: Page, index: number, theirs?: unknown): Promise<unknown> =>
    page.evaluate(([at, said]) => Reflect.get(globalThis, 'describe')(at, said), [index, theirs]);
  for (let index = 0; index < OTHERS; index++) {
    const offer = await describe(near, index);
    await describe(near, index, await describe(far, index, offer));
  }
}

/** Runs in the page. */
async function preparePlainPage(isTalking: boolean): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  for (const track of stream.getTracks()) track.enabled = isTalking;
  const connections: RTCPeerConnection[] = [];
  const open = () => {
    const connection = new RTCPeerConnection();
    for (const track of stream.getTracks()) connection.addTrack(track, stream);
    connection.ontrack = ({ track }) => {
      void Object.assign(new Audio(), { srcObject: new MediaStream([track]) }).play();
    };
    return connection;
  };
  /** Takes what the other side has said, if anything, and gives what it has to know. */
  async function describe(index: number, theirs?: RTCSessionDescriptionInit) {
    connections[index] ??= open();
    const connection = connections[index];
    if (theirs) await connection.setRemoteDescription(theirs);
    if (theirs?.type === 'answer') return null;
    await connection.setLocalDescription();
    while (connection.iceGatheringState !== 'complete') {
      await new Promise((resolve) => {
        connection.onicegatheringstatechange = resolve;
      });
    }
    return connection.localDescription?.toJSON();
  }
  Object.assign(globalThis, { describe });
}
