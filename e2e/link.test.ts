import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

/** Nothing but the relay can carry these sessions. */
const RELAY_ONLY = '--webrtc-ip-handling-policy=disable_non_proxied_udp';

const NAMES = { misha: 'Миша', baba: 'Бабушка' };

/** What the page has opened since `watchWhatOpens`. */
declare const watched: {
  connections: RTCPeerConnection[];
  tracks: MediaStreamTrack[];
  timers: Map<unknown, string>;
};

let server: Awaited<ReturnType<typeof startServer>>;
let misha: Device;
let baba: Device;
beforeAll(async () => {
  server = await startServer(['misha', 'baba'], 'secret', { turn: true, isFrugal: true });
  const contact = (user: keyof typeof NAMES) => [
    { jid: `${user}@${server.domain}`, name: NAMES[user], subscription: 'both' },
  ];
  await server.addContacts('misha', contact('baba'));
  await server.addContacts('baba', contact('misha'));
  [misha, baba] = await Promise.all([startDevice('misha'), startDevice('baba')]);
});
afterAll(endAll);

type Device = Awaited<ReturnType<typeof startDevice>>;

async function startDevice(user: keyof typeof NAMES, home?: string) {
  const app = launch({ home, flags: [...server.chromiumFlags, RELAY_ONLY] });
  const starts = () => app.log().split('MARKER|OMEMO_READY').length;
  const before = starts();
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  if (!home) await logInAsNew(page, user, 'secret');
  while (starts() === before) await page.waitForTimeout(50);
  await watchWhatOpens(page);
  return { app, page, name: NAMES[user] };
}

const button = (page: Page, name: string | RegExp) =>
  page.getByRole('button', { name, exact: true });
const plaque = (page: Page) => page.locator('.link-plaque');
/** The session's own window. */
const desk = ({ page }: Device) =>
  page
    .context()
    .pages()
    .find((one) => one !== page) ?? page;

/** As if for the first time: a name that was pressed stays so as long as the page is shown. */
async function openLink({ page }: Device): Promise<void> {
  await button(page, 'SOS').click();
  await button(page, 'Link').click();
}

/** One presses the other's name twice, and is let in wherever the other one is. */
async function connect(caller: Device, visited: Device): Promise<void> {
  await openLink(caller);
  await button(caller.page, visited.name).click();
  await button(caller.page, `${visited.name}. Ещё раз – открыть окно`).click();
  await button(visited.page, 'Принять').click();
  await isConnected(caller, visited);
}

async function isConnected(caller: Device, visited: Device): Promise<void> {
  await plaque(visited.page).waitFor();
  await expect.poll(() => caller.page.context().pages(), LIMIT).toHaveLength(2);
  // It is there as soon as the channel is open.
  await button(desk(caller), 'Микрофон').waitFor();
  await button(desk(caller), 'Чат').click();
}

async function write(from: Page, to: Page, text: string): Promise<void> {
  const field = from.getByRole('textbox', { name: 'Сообщение в сеанс' });
  await field.fill(text);
  await field.press('Enter');
  await to.getByRole('log', { name: 'Чат сеанса' }).getByText(text).waitFor();
}

/** Everything is gone on either side, also what the other one has ended. */
async function isOver(...devices: Device[]): Promise<void> {
  for (const { page } of devices) {
    await expect.poll(() => whatIsOpen(page), LIMIT).toEqual([]);
    await expect.poll(() => page.context().pages(), LIMIT).toHaveLength(1);
  }
}

it('connects two people who talk and write, also after the relay has died and a computer has slept', async () => {
  await connect(misha, baba);
  await write(desk(misha), baba.page, 'Что на экране?');
  await write(baba.page, desk(misha), 'Ничего');
  await button(desk(misha), 'Микрофон').click();
  await expect.poll(() => heard(baba.page), LIMIT).toBeGreaterThan(0);
  await server.replaceRelay();
  await desk(misha).getByText('Связь оборвалась – восстанавливаем').waitFor();
  await desk(misha).getByText('Сеанс идёт').waitFor();
  await write(baba.page, desk(misha), 'Слышу');
  const before = await heard(baba.page);
  await expect.poll(() => heard(baba.page), LIMIT).toBeGreaterThan(before);
  expect(await whatIsOpen(misha.page)).toEqual(expect.arrayContaining(['way', 'audio']));
  await baba.app.sleep(14_000);
  await write(desk(misha), baba.page, 'Выспались?');
  await button(desk(misha), 'Завершить сеанс').click();
  await isOver(misha, baba);
});

it('lets in whoever has number and PIN, until the visited computer ends it', async () => {
  await Promise.all([openLink(misha), openLink(baba)]);
  const isOpen = baba.page.getByRole('switch', { name: 'Доступ без подтверждения' });
  const people = misha.page.getByRole('list', { name: 'Свои' });
  await people.getByText('компьютер – по PIN').waitFor();
  await isOpen.click();
  await people.getByText('компьютер – «Принять»').waitFor();
  await isOpen.click();
  await people.getByText('компьютер – по PIN').waitFor();
  await button(baba.page, 'Показать PIN').click();
  const own = baba.page.getByRole('region', { name: 'Это устройство' }).locator('b');
  const [number = '', pin = ''] = await own.filter({ hasText: /^[\d ]+$/ }).allInnerTexts();
  const dial = misha.page.getByRole('form', { name: 'Связь по номеру' });
  await dial.getByRole('textbox', { name: 'Номер' }).fill(number);
  await dial.getByRole('textbox', { name: 'PIN' }).fill(pin);
  await dial.getByRole('button', { name: 'Открыть' }).click();
  await button(misha.page, 'Да, отправить PIN').click();
  await isConnected(misha, baba);
  expect(await baba.page.getByText(pin).count()).toBe(0);
  await plaque(baba.page).getByRole('button', { name: 'Остановить' }).click();
  await isOver(misha, baba);
});

it('ends with a crash of the screens, with the program and with the account', async () => {
  await connect(misha, baba);
  await button(baba.page, 'Микрофон').click();
  await breakScreens(baba.page);
  await isOver(misha, baba);
  await baba.app.quit();
  baba = await startDevice('baba', baba.app.home);

  await connect(baba, misha);
  expect(await baba.app.quit()).toBe(0);
  await isOver(misha);
  baba = await startDevice('baba', baba.app.home);

  await connect(baba, misha);
  await button(misha.page, 'Микрофон').click();
  await button(misha.page, /паспорт$/).click();
  await button(misha.page, 'Выйти').click();
  await misha.page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await isOver(misha, baba);
});

/** Nothing can be drawn any more. */
async function breakScreens(page: Page): Promise<void> {
  await page.evaluate(() => {
    const { entries } = Object;
    Object.entries = (value: object) => {
      if ('orvanta-home' in value) throw new Error('broken by a test');
      return entries(value);
    };
  });
  await button(page, 'SOS').click();
}

/** Energy of all that the other side has said. */
function heard(page: Page): Promise<number> {
  return page.evaluate(async () => {
    let energy = 0;
    for (const connection of watched.connections) {
      for (const report of (await connection.getStats()).values()) {
        if (report.type === 'inbound-rtp') energy += report.totalAudioEnergy ?? 0;
      }
    }
    return energy;
  });
}

function watchWhatOpens(page: Page): Promise<void> {
  return page.evaluate(() => {
    const connections: RTCPeerConnection[] = [];
    const tracks: MediaStreamTrack[] = [];
    const timers = new Map<unknown, string>();
    const Connection = RTCPeerConnection;
    window.RTCPeerConnection = class extends Connection {
      constructor(options?: RTCConfiguration) {
        super(options);
        connections.push(this);
      }
    };
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wish) => {
      const stream = await open(wish);
      tracks.push(...stream.getTracks());
      return stream;
    };
    const start = window.setInterval;
    const end = window.clearInterval;
    Object.assign(window, {
      watched: { connections, tracks, timers },
      setInterval: (...args: Parameters<typeof start>) => {
        const id = start(...args);
        timers.set(id, `${args[1]} ${new Error().stack}`);
        return id;
      },
      clearInterval: (id: number) => {
        timers.delete(id);
        end(id);
      },
    });
  });
}

function whatIsOpen(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const { connections, tracks, timers } = watched;
    return [
      ...connections.filter(({ signalingState }) => signalingState !== 'closed').map(() => 'way'),
      ...tracks.filter(({ readyState }) => readyState === 'live').map(({ kind }) => kind),
      ...timers.values(),
      ...[...document.querySelectorAll('.link-plaque, .link-overlay')].map((one) => one.className),
    ];
  });
}
