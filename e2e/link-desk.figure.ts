import { randomBytes } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate, setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { endAll, saveAs } from './app';
import { setup } from './build';
import { allowAll, type Computer, call, placeOf, startTwoComputers } from './two-computers';

const MEGABYTE = 1024 * 1024;
const FILM_MEGABYTES = 100;
const FILM = 'Юбилей.zip';
/** 2 Mbit/s. */
const SLOW_LINE = 250_000;

let removeBuild = () => {};
let fast: Promise<Visit> | undefined;
let slow: Promise<Visit> | undefined;
let filmMemory: Promise<Record<'misha' | 'baba', number>> | undefined;

type Visit = Awaited<ReturnType<typeof visit>>;

beforeAll(() => {
  removeBuild = setup();
}, 60_000);

afterAll(async () => {
  await endAll();
  removeBuild();
}, 60_000);

async function visit(bytesPerSecond?: number) {
  const { misha, baba } = await startTwoComputers(bytesPerSecond);
  await baba.page.evaluate(openPlainChannel);
  const desk = await call(misha, baba);
  await allowAll(baba);
  await desk.getByText('Можно двигать мышь по картинке.').waitFor();
  await desk.mouse.move(...(await placeOf(desk, 0.5, 0.5)));
  await desk.evaluate(notePresses);
  writeFileSync(join(misha.home, FILM), randomBytes(FILM_MEGABYTES * MEGABYTE));
  return { misha, baba, desk };
}

const onFastLine = () => (fast ??= visit());

/** From a press on the picture until the other computer is told to press, against a plain channel. */
figure('desk.click', {
  baseline: async () => writePlainly(await onFastLine()),
  value: async () => clickThere(await onFastLine()),
});

/** The same while a film goes the same way on a slow line. */
figure('desk.click.busy', {
  rounds: 15,
  async baseline() {
    slow ??= visit(SLOW_LINE).then(async (visited) => {
      await choose(visited.desk, join(visited.misha.home, FILM));
      await sleep(5_000);
      return visited;
    });
    return writePlainly(await slow);
  },
  async value() {
    // The relay counts by the second, and no click may keep in step with that.
    await sleep(1_000 * Math.random());
    return clickThere(await (slow as Promise<Visit>));
  },
});

/** What a film takes of the memory of either computer on its way, against its size. */
for (const [name, side] of [
  ['send', 'misha'],
  ['take', 'baba'],
] as const) {
  figure(`desk.file.memory.${name}`, {
    unit: 'MB',
    rounds: 1,
    baseline: () => FILM_MEGABYTES,
    async value() {
      filmMemory ??= sendFilm(await onFastLine());
      return (await filmMemory)[side];
    },
  });
}

async function clickThere({ desk, baba }: Visit): Promise<number> {
  const order = nextOrder(baba);
  await Promise.all([desk.mouse.down(), order]);
  // The test's own way into the page isn't the user's.
  const pressedAt = await desk.evaluate(() => Number(Reflect.get(globalThis, 'pressedAt')));
  const passedMs = (await order) - pressedAt;
  const released = nextOrder(baba);
  await Promise.all([desk.mouse.up(), released]);
  return passedMs;
}

/** Runs in the page. */
function notePresses(): void {
  const note = ({ timeStamp }: Event) => {
    Object.assign(globalThis, { pressedAt: performance.timeOrigin + timeStamp });
  };
  addEventListener('pointerdown', note, { capture: true });
}

/** From one connection to another in the same page, which go by the relay, too. */
const writePlainly = ({ baba }: Visit): Promise<number> =>
  baba.page.evaluate(() => Reflect.get(globalThis, 'writePlainly')());

/** Runs in the page: as soon as that connects with somebody, two more connections go the same way. */
function openPlainChannel(): void {
  const { createDataChannel } = RTCPeerConnection.prototype;
  RTCPeerConnection.prototype.createDataChannel = function (this: RTCPeerConnection, ...args) {
    RTCPeerConnection.prototype.createDataChannel = createDataChannel;
    const channel = open(this.getConfiguration());
    Object.assign(globalThis, { writePlainly: async () => write(await channel) });
    return createDataChannel.apply(this, args);
  };

  async function open(configuration: RTCConfiguration) {
    const [near, far] = [0, 1].map(() => new RTCPeerConnection(configuration)) as [
      RTCPeerConnection,
      RTCPeerConnection,
    ];
    near.onicecandidate = ({ candidate }) => void far.addIceCandidate(candidate);
    far.onicecandidate = ({ candidate }) => void near.addIceCandidate(candidate);
    const from = near.createDataChannel('plain', { negotiated: true, id: 0 });
    const to = far.createDataChannel('plain', { negotiated: true, id: 0 });
    const isOpen = new Promise((resolve) => {
      from.onopen = resolve;
    });
    await near.setLocalDescription();
    await far.setRemoteDescription(near.localDescription as RTCSessionDescription);
    await far.setLocalDescription();
    await near.setRemoteDescription(far.localDescription as RTCSessionDescription);
    await isOpen;
    return { from, to };
  }

  async function write({ from, to }: Awaited<ReturnType<typeof open>>): Promise<number> {
    const startedAt = performance.now();
    const isRead = new Promise((resolve) => {
      to.onmessage = resolve;
    });
    from.send('Привет');
    await isRead;
    return performance.now() - startedAt;
  }
}

/** Answers with the moment. */
async function nextOrder({ ordersSize }: Computer): Promise<number> {
  const before = ordersSize();
  while (ordersSize() === before) await setImmediate();
  return performance.timeOrigin + performance.now();
}

async function sendFilm({ desk, misha, baba }: Visit) {
  const path = join(baba.home, FILM);
  saveAs(baba.page, path);
  const before = { misha: misha.memoryBytes(), baba: baba.memoryBytes() };
  const most = { misha: 0, baba: 0 };
  await choose(desk, join(misha.home, FILM));
  while (statSync(path, { throwIfNoEntry: false })?.size !== FILM_MEGABYTES * MEGABYTE) {
    for (const [side, { memoryBytes }] of [
      ['misha', misha],
      ['baba', baba],
    ] as const) {
      most[side] = Math.max(most[side], (memoryBytes() - before[side]) / MEGABYTE);
    }
    await sleep(100);
  }
  return most;
}

/** Playwright itself would carry the file through its own line, and no more than 50 MB of it. */
async function choose(page: Page, path: string): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  const { root } = await browser.send('DOM.getDocument');
  const selector = 'input[type=file]';
  const { nodeId } = await browser.send('DOM.querySelector', { nodeId: root.nodeId, selector });
  await browser.send('DOM.setFileInputFiles', { files: [path], nodeId });
}
