import { join } from 'node:path';
import { findChromium } from '../scripts/chromium.mjs';
import { type Chromium, type DevTools, startChromium } from './devtools';
import { takeLock } from './instance-lock';

/** A page that Chromium has opened and that waits for its first document. */
export interface OpenedPage {
  targetId: string;
  tools: DevTools;
  browser: DevTools;
  /** Settles when the page is closed, by whomever. */
  closed: Promise<void>;
}

/** A page that another page has opened. */
export type Popup = OpenedPage & { openerId: string };

interface Surroundings {
  /** Where Chromium keeps what pages store. */
  folder: string;
  flags: readonly string[];
  onPopup: (popup: Popup) => void;
}

const ALWAYS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-session-crashed-bubble',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  // Without the warning about flags such as a test server's, which would lie on the page.
  '--test-type',
  // As in Electron: pages from files may load their own modules and workers, sound may start by
  // itself, and the host alone decides about new windows.
  '--allow-file-access-from-files',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-popup-blocking',
  // What the host tells a page comes as scripts, and Chromium would keep the text of each.
  '--js-flags=--no-compilation-cache',
];

/** What Electron grants a page that nobody has set rules for. */
const PERMISSIONS = [
  ...['audioCapture', 'videoCapture', 'notifications', 'geolocation', 'wakeLockScreen'],
  ...['clipboard-read', 'clipboard-write'],
];

let chromium: Chromium | null = null;
let ownFolder = '';
let expected: ((page: OpenedPage) => void)[] = [];

/** Opens an application window, in the running Chromium or in a new one. */
export async function openPage(
  { folder, flags, onPopup }: Surroundings,
  size: { width: number; height: number },
): Promise<OpenedPage> {
  const opened = new Promise<OpenedPage>((resolve) => expected.push(resolve));
  if (chromium) {
    await chromium.browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
    return opened;
  }
  const program = findChromium();
  if (!program) throw new Error('No Chromium is installed; CHROMIUM can name one.');
  const started = startChromium(program, [
    ...ALWAYS,
    // Chromium refuses to sandbox what root runs.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...(hasDisplay() ? [] : ['--headless']),
    `--user-data-dir=${freeFolder(folder)}`,
    `--window-size=${size.width},${size.height}`,
    ...flags,
    '--app=data:text/html,',
  ]);
  chromium = started;
  const failed = started.ended.then((lastWords) => {
    chromium = null;
    expected = [];
    throw new Error(`Chromium could not open a window.\n${lastWords}`);
  });
  failed.catch(() => {});
  watchPages(started, onPopup);
  const attach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
  await Promise.race([started.browser.send('Target.setAutoAttach', attach), failed]);
  for (const name of PERMISSIONS) {
    // One that this Chromium doesn't know is one that it doesn't ask for.
    started.browser
      .send('Browser.setPermission', { permission: { name }, setting: 'granted' })
      .catch(() => {});
  }
  return Promise.race([opened, failed]);
}

/** Ends Chromium, which first writes what its pages have stored. */
export async function closeBrowser(): Promise<void> {
  await chromium?.close();
}

function watchPages({ browser, session, ended }: Chromium, onPopup: (popup: Popup) => void): void {
  const closings = new Map<string, () => void>();
  browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const tools = session(sessionId);
    const { targetId, openerId, type } = targetInfo;
    if (type !== 'page') {
      tools.send('Runtime.runIfWaitingForDebugger').catch(() => {});
      return;
    }
    const closed = new Promise<void>((resolve) => closings.set(sessionId, resolve));
    const page = { targetId, tools, browser, closed: Promise.race([closed, ended.then(() => {})]) };
    const receive = openerId ? null : expected.shift();
    if (openerId) onPopup({ ...page, openerId });
    else if (receive) receive(page);
    // Opened by a key of Chromium's own: the application has no such windows.
    else browser.send('Target.closeTarget', { targetId }).catch(() => {});
  });
  browser.on('Target.detachedFromTarget', ({ sessionId }) => closings.get(sessionId)?.());
}

/** Two Chromiums can't share a folder, but two copies of an application may share theirs. */
function freeFolder(folder: string): string {
  for (let copy = 1; ; copy++) {
    const path = join(folder, copy === 1 ? 'Chromium' : `Chromium ${copy}`);
    if (path === ownFolder || takeLock(path).isMine) {
      ownFolder = path;
      return path;
    }
  }
}

function hasDisplay(): boolean {
  return Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}
