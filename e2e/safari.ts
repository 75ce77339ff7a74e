import { setTimeout as sleep } from 'node:timers/promises';
import { preview } from 'vite';
import { isProgramInstalled, startProgram } from '../server/child.mjs';
import { freePorts } from '../server/ports.mjs';
import { LIMIT, makeHome, type startServer } from './app';
import { APP_FOLDER } from './build';

type Server = Awaited<ReturnType<typeof startServer>>;

/** Of Debian's package webkit2gtk-driver. It finds its browser itself. */
const DRIVER = 'WebKitWebDriver';
export const hasSafari = isProgramInstalled(DRIVER);
export const ENTER = '\uE007';

const running = new Set<{ stop(): unknown }>();

/**
 * The built page in WebKit, the engine of every browser on an iPhone. It is steered as the W3C's
 * WebDriver says: Playwright knows only a WebKit of its own.
 */
export async function openInSafari(server: Server) {
  const address = await servePage(server);
  const home = makeHome();
  const display = `:${(await freePorts(1))[0]}`;
  const [port] = await freePorts(1);
  const env = { ...process.env, DISPLAY: display, HOME: home };
  const screen = startProgram('Xvfb', [display, '-nolisten', 'tcp', '-screen', '0', '800x1000x24']);
  const driver = startProgram(DRIVER, [`--port=${port}`], { env });
  let session = `http://127.0.0.1:${port}/session`;
  const stop = async () => {
    running.delete(browser);
    await ask('DELETE', '').catch(() => {});
    await driver.stop();
    await screen.stop();
  };
  const reload = () => ask('POST', '/refresh', {});
  const browser = { stop, run, press, write, reload };
  running.add(browser);

  async function ask<Answer>(method: string, path: string, body?: object): Promise<Answer> {
    const answer = await fetch(session + path, { method, body: body && JSON.stringify(body) });
    const { value } = (await answer.json()) as { value: Answer };
    if (!answer.ok) throw new Error(`${method} ${path}: ${JSON.stringify(value)}`);
    return value;
  }

  /** Runs the function in the page. */
  function run<Answer, Values extends unknown[]>(
    work: (...values: Values) => Answer,
    ...args: Values
  ): Promise<Answer> {
    return ask('POST', '/execute/sync', { script: `return (${work})(...arguments)`, args });
  }

  /** The first element that is there, as soon as it is. */
  async function find(xpath: string): Promise<string> {
    const wish = { using: 'xpath', value: xpath };
    const [id] = Object.values(await ask<Record<string, string>>('POST', '/element', wish));
    return `/element/${id}`;
  }

  /** What covers the element is waited for. */
  async function press(xpath: string): Promise<void> {
    const deadline = Date.now() + LIMIT.timeout;
    for (;;) {
      try {
        await ask('POST', `${await find(xpath)}/click`, {});
        return;
      } catch (error) {
        if (Date.now() > deadline) throw error;
        await sleep(100);
      }
    }
  }

  async function write(xpath: string, text: string): Promise<void> {
    await ask('POST', `${await find(xpath)}/value`, { text });
  }

  const deadline = Date.now() + LIMIT.timeout;
  for (;;) {
    try {
      const wish = { capabilities: { alwaysMatch: { acceptInsecureCerts: true } } };
      session += `/${(await ask<{ sessionId: string }>('POST', '', wish)).sessionId}`;
      break;
    } catch (error) {
      // The driver or its screen isn't there yet.
      if (Date.now() > deadline) throw new Error(`no WebKit: ${driver.output()}`, { cause: error });
      await sleep(100);
    }
  }
  await ask('POST', '/timeouts', { implicit: LIMIT.timeout });
  await ask('POST', '/url', { url: address });
  await run(setServer, `${address.replace('http', 'ws')}xmpp-websocket`);
  await ask('POST', '/refresh', {});
  return browser;
}

export async function closeSafaris(): Promise<void> {
  await Promise.all([...running].map((part) => part.stop()));
  running.clear();
}

/** The page, and under its address the way to a server whose name WebKit doesn't know. */
async function servePage(server: Server): Promise<string> {
  const target = `https://127.0.0.1:${server.ports.https}`;
  const road = { target, ws: true, secure: false, headers: { host: server.domain } };
  const site = await preview({
    configFile: false,
    root: APP_FOLDER,
    logLevel: 'silent',
    preview: { host: 'localhost', port: 0, proxy: { '/xmpp-websocket': road } },
  });
  running.add({ stop: () => site.close() });
  return site.resolvedUrls?.local[0] ?? '';
}

function setServer(xmppWsUrl: string): void {
  localStorage.setItem('ruredazidar-settings', JSON.stringify({ state: { xmppWsUrl } }));
}
