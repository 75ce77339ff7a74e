import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { pretendWindows } from '../src/host/windows/stand-in';
import { LIMIT, launch, logInAsNew, makeHome, startServer } from './app';

const SHELL = join(import.meta.dirname, '../src/host/link/shell.fixture.mjs');
/** Nothing but the relay can carry their sessions. */
const RELAY_ONLY = '--webrtc-ip-handling-policy=disable_non_proxied_udp';
const NAMES = { misha: 'Миша', baba: 'Бабушка' };

export type Computer = Awaited<ReturnType<typeof startComputer>>;

/** Misha and his grandmother, each at a computer with Windows. */
export async function startTwoComputers(relayBytesPerSecond?: number) {
  const server = await startServer(Object.keys(NAMES), 'secret', {
    ...{ turn: true, isFrugal: true, relayBytesPerSecond },
  });
  const contact = (user: keyof typeof NAMES) => [
    { jid: `${user}@${server.domain}`, name: NAMES[user], subscription: 'both' },
  ];
  await server.addContacts('misha', contact('baba'));
  await server.addContacts('baba', contact('misha'));
  const flags = [...server.chromiumFlags, RELAY_ONLY];
  const [misha, baba] = await Promise.all([
    startComputer('misha', flags),
    startComputer('baba', flags),
  ]);
  return { server, misha, baba };
}

async function startComputer(user: keyof typeof NAMES, flags: readonly string[]) {
  const home = makeHome();
  const orders = join(home, 'orders');
  writeFileSync(orders, '');
  const env = { ...pretendWindows(home, SHELL), LINK_ORDERS: orders };
  const app = launch({ home, flags, env });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  await logInAsNew(page, user, 'secret');
  while (!app.log().includes('MARKER|OMEMO_READY')) await page.waitForTimeout(50);
  return {
    ...{ home, page, name: NAMES[user], memoryBytes: app.memoryBytes },
    ordersSize: () => statSync(orders).size,
    /** What has been done to this computer, as "click 0 0 1" and "key 65 true". */
    orders: () =>
      readFileSync(orders, 'utf8')
        .split('\n')
        .filter((line) => line.startsWith('{'))
        .map((line) => Object.values(JSON.parse(line)).join(' ')),
  };
}

export const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true });

/** A press on the other's name, twice, opens a window of its own for what comes. */
export async function call({ page }: Computer, { name }: Computer): Promise<Page> {
  await button(page, 'Link').click();
  await button(page, name).click();
  const [desk] = await Promise.all([
    page.waitForEvent('popup'),
    button(page, `${name}. Ещё раз – открыть окно`).click(),
  ]);
  desk.setDefaultTimeout(LIMIT.timeout);
  return desk;
}

/** The other one is let in, sees this screen, and may move what is on it. */
export async function allowAll({ page }: Computer, screen = 'Экран 1'): Promise<void> {
  await button(page, 'Принять').click();
  await button(page, screen).click();
  await button(page, 'Разрешить управление').click();
  await button(page, 'Запретить управление').waitFor();
}

export const picture = (desk: Page) => desk.getByLabel('Экран компьютера');

/** A place in the picture, from 0 to 1 in each direction, in the window's own pixels. */
export async function placeOf(desk: Page, x: number, y: number): Promise<[number, number]> {
  const { left, top, width, height } = await picture(desk).evaluate(
    async (shown: HTMLVideoElement) => {
      while (shown.videoWidth === 0) await new Promise(requestAnimationFrame);
      const box = shown.getBoundingClientRect();
      const { videoWidth, videoHeight } = shown;
      const scale = Math.min(box.width / videoWidth, box.height / videoHeight);
      const [width, height] = [videoWidth * scale, videoHeight * scale];
      const [left, top] = [box.left + (box.width - width) / 2, box.top + (box.height - height) / 2];
      return { left, top, width, height };
    },
  );
  // Inside the last pixel.
  return [left + 0.01 + x * (width - 0.02), top + 0.01 + y * (height - 0.02)];
}
