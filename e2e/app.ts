import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium, type Page } from 'playwright-core';
import { expect } from 'vitest';
import { QUIET_BROWSER_FLAGS } from '../scripts/chromium.mjs';
import { startHousehold } from '../server/household.mjs';
import { APP_FOLDER } from './build';

/** How long `expect.poll` waits for the application, which may start on a busy machine. */
export const LIMIT = { timeout: 40_000, interval: 20 };

interface AppOptions {
  /** A folder of an earlier run; without one the application starts as on a new computer. */
  home?: string;
  /** For the application and its Chromium, such as a test server's `chromiumFlags`. */
  flags?: readonly string[];
  env?: Record<string, string>;
  isPreview?: boolean;
  /** Where a build of the test's own lies. */
  build?: string;
  /** Where its error output goes; 'ignore' where the test itself makes things fail. */
  errors?: 'inherit' | 'ignore';
}

type Household = Awaited<ReturnType<typeof startHousehold>>;

const running = new Set<ChildProcess>();
const servers = new Set<Household>();
const homes = new Set<string>();

/** A new folder for documents, data and logs. It is deleted after the tests of the file. */
export function makeHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'household-app-'));
  homes.add(home);
  return home;
}

/** A server of the test's own, with these accounts and one password for all. */
export async function startServer(
  users: string[],
  password = 'secret',
  options: Parameters<typeof startHousehold>[0] = {},
): Promise<Household> {
  const server = await startHousehold(options);
  servers.add(server);
  await Promise.all(users.map((user) => server.addAccount(user, password)));
  return server;
}

/** Starts the built application as a user would, with a folder of its own. */
export function launch(options: AppOptions = {}) {
  const {
    home = makeHome(),
    flags = [],
    env = {},
    isPreview = false,
    build = APP_FOLDER,
    errors = 'inherit',
  } = options;
  const data = join(home, isPreview ? 'Orvanta Preview' : 'RuredazIdar');
  const program = join(build, 'dist-host', 'main.cjs');
  const child = spawn(
    process.execPath,
    [
      program,
      '--remote-debugging-port=0',
      ...QUIET_BROWSER_FLAGS,
      ...flags,
      ...(isPreview ? ['--orvanta-preview'] : []),
    ],
    {
      env: { ...process.env, ELECTRON_FORCE_IS_PACKAGED: '1', ORVANTA_HOME: home, ...env },
      stdio: ['pipe', 'pipe', errors],
    },
  );
  running.add(child);
  const startedAtMs = Date.now();
  const ended = once(child, 'exit').then(([code]) => {
    running.delete(child);
    return code as number | null;
  });
  let browser: Browser | null = null;

  return {
    home,
    data,
    child,
    /** The exit code, once the process has ended. */
    ended,

    /** The client's page. After its process was killed, this is the new one. */
    async page(): Promise<Page> {
      await browser?.close();
      browser = await chromium.connectOverCDP(await debuggingAddress(data, startedAtMs));
      const [context] = browser.contexts();
      if (!context) throw new Error('the application has no page');
      // Playwright would answer the dialogs with which the host holds a closing window.
      context.on('dialog', () => {});
      const page = context.pages()[0] ?? (await context.waitForEvent('page'));
      await page.waitForURL(/index\.html/);
      // What moves only for its beauty would keep the machine busy.
      await page.emulateMedia({ reducedMotion: 'reduce' });
      return page;
    },

    /** A choice in the tray's menu: 1 opens the window, 2 quits. */
    chooseInTray: (entry: 0 | 1 | 2) => child.stdin?.write(`${entry}\n`),

    /** Everything that host and page have logged. */
    log: () => readLogs(join(data, 'logs')),

    /** The text of the profile file. */
    profile: () => readFileSync(join(home, 'Documents', 'RuredazIdar', 'profile.json'), 'utf8'),

    async waitForLog(text: string): Promise<void> {
      await expect.poll(() => readLogs(join(data, 'logs')), LIMIT).toContain(text);
    },

    /** What the host and its Chromium take of this computer's memory. */
    memoryBytes: () => processTree(child.pid ?? 0).reduce((sum, pid) => sum + memoryOf(pid), 0),

    /** The processor time that the running processes of host and Chromium have taken so far. */
    processorMs: () =>
      processTree(child.pid ?? 0).reduce((sum, pid) => sum + processorMsOf(pid), 0),

    /** Ends host and Chromium in the same moment, as when the computer dies. */
    async crash(): Promise<void> {
      for (const pid of processTree(child.pid ?? 0)) process.kill(pid, 'SIGKILL');
      await ended;
    },

    /** The computer sleeps so long. */
    async sleep(ms: number): Promise<void> {
      const processes = processTree(child.pid ?? 0);
      for (const pid of processes) process.kill(pid, 'SIGSTOP');
      await sleep(ms);
      for (const pid of processes) process.kill(pid, 'SIGCONT');
    },

    async quit(): Promise<number | null> {
      child.kill('SIGTERM');
      return ended;
    },
  };
}

/** Logs in through the first screen, as on a new device, and answers where its keys come from. */
export async function logInAsNew(
  page: Page,
  user: string,
  password: string,
  answer = 'Это новый аппарат',
): Promise<void> {
  const field = page.locator('input[type=password]');
  await page.locator('input').first().fill(user);
  await field.fill(password);
  await field.press('Enter');
  await page.getByRole('button', { name: answer }).click({ timeout: LIMIT.timeout });
}

/** Takes this path in every save dialog from now on, also over an older file. */
export function saveAs(page: Page, path: string): void {
  page.on('dialog', (dialog) => {
    if (dialog.type() !== 'beforeunload') void dialog.accept(path);
  });
}

/** Does what the notice above the composer asks for, until it asks for nothing. */
export async function doAsAsked(page: Page): Promise<void> {
  for (;;) {
    const review = page.getByRole('button', { name: 'Посмотреть список' });
    const compare = page.locator('.chat-notice').getByRole('button', { name: 'Сверить' });
    await page.waitForTimeout(500);
    if (await review.isVisible()) {
      await review.click();
      await page.getByRole('button', { name: 'Разрешить этим участникам' }).click();
    } else if (await compare.isVisible()) {
      await compare.click();
      await page.getByRole('button', { name: 'Отпечаток совпадает' }).first().click();
      await page.keyboard.press('Escape');
    } else {
      return;
    }
  }
}

/** Ends what a test has left running, and deletes its folders. */
export async function endAll(): Promise<void> {
  await Promise.all(
    [...running].map((child) => {
      const end = once(child, 'exit');
      child.kill('SIGKILL');
      return end;
    }),
  );
  // A Chromium that has lost its host goes on writing for a moment.
  const patiently = { recursive: true, force: true, maxRetries: 50, retryDelay: 100 };
  await Promise.all([...homes].map((home) => rm(home, patiently)));
  homes.clear();
  await Promise.all([...servers].map((server) => server.stop()));
  servers.clear();
}

/** A process and all that came from it, itself first. */
function processTree(root: number): number[] {
  const list = execFileSync('ps', ['-A', '-o', 'pid=,ppid='], { encoding: 'utf8' });
  const processes = list.split('\n').map((line) => line.trim().split(/\s+/).map(Number));
  const tree = [root];
  for (const parent of tree) {
    for (const [pid, ppid] of processes) if (pid && ppid === parent) tree.push(pid);
  }
  return tree;
}

/** Memory that several processes share counts for each in part. */
function memoryOf(pid: number): number {
  try {
    const memory = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8');
    return Number(/^Pss:\s+(\d+) kB/m.exec(memory)?.[1]) * 1024;
  } catch {
    // Ended meanwhile.
    return 0;
  }
}

function processorMsOf(pid: number): number {
  try {
    // Behind the program's name, which may hold blanks, in hundredths of a second.
    const [, fields = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ');
    const [inProgram, inSystem] = fields.split(' ').slice(11, 13).map(Number);
    return ((inProgram ?? 0) + (inSystem ?? 0)) * 10;
  } catch {
    // Ended meanwhile.
    return 0;
  }
}

/** Chromium writes the port that it has chosen into its folder, over that of an earlier run. */
async function debuggingAddress(data: string, startedAtMs: number): Promise<string> {
  const file = join(data, 'Chromium', 'DevToolsActivePort');
  const deadline = Date.now() + LIMIT.timeout;
  while (Date.now() < deadline) {
    try {
      const isNew = statSync(file).mtimeMs > startedAtMs;
      const [port] = readFileSync(file, 'utf8').split('\n');
      if (isNew && port) return `http://127.0.0.1:${port}`;
    } catch {
      // Not written yet.
    }
    await sleep(20);
  }
  throw new Error('the application did not open its page');
}

function readLogs(folder: string): string {
  try {
    return readdirSync(folder)
      .map((name) => readFileSync(join(folder, name), 'utf8'))
      .join('');
  } catch {
    return '';
  }
}

export async function openChat(page: Page, name: string): Promise<void> {
  await page.locator('.chat-row').filter({ hasText: name }).click();
}

/** Holds the microphone's button for two seconds of the test microphone's beeps. */
export async function speak(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Записать голосовое' }).hover();
  await page.mouse.down();
  await page.locator('.voice-clock', { hasText: '0:02' }).waitFor();
  await page.mouse.up();
}

/** Of what the other side of a call shows. */
export function shownFrames(page: Page): Promise<number> {
  return page.evaluate(() => {
    const picture = document.querySelector<HTMLVideoElement>('video.call-remote');
    return picture?.getVideoPlaybackQuality().totalVideoFrames ?? 0;
  });
}

/** Of the voice on the other side of a call, at its loudest within a second. */
export function loudness(page: Page): Promise<number> {
  return page.evaluate(async () => {
    const streams = [...document.querySelectorAll('audio')].map(({ srcObject }) => srcObject);
    const voice = streams.find((one) => one instanceof MediaStream);
    if (!voice) return 0;
    const context = new AudioContext();
    const analyser = context.createAnalyser();
    context.createMediaStreamSource(voice).connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    let loudest = 0;
    for (let look = 0; look < 25; look++) {
      await new Promise((resolve) => setTimeout(resolve, 40));
      analyser.getFloatTimeDomainData(samples);
      loudest = Math.max(loudest, ...samples);
    }
    await context.close();
    return loudest;
  });
}
