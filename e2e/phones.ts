import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { preview } from 'vite';
import { makeHome } from './app';
import { APP_FOLDER } from './build';
import { makePhone, openPhoneBrowser, type Plugins, SCREEN } from './phone';

const KEYBOARD_PX = 340;
/** Longer than any tap, and than the client waits for. */
const LONG_PRESS_MS = 700;

interface PhoneOptions {
  flags: readonly string[];
  /** Opens the Android application instead of the browser. */
  plugins?: Plugins;
  /** Its owner has forbidden the browser to store anything. */
  refusesStorage?: boolean;
}

const running = new Set<{ close(): Promise<unknown> }>();
const shells = new WeakMap<Page, ReturnType<typeof makePhone>>();

/** Opens the built client on a phone, which knows fingers only. */
export async function openOnPhone({ flags, plugins, refusesStorage }: PhoneOptions): Promise<Page> {
  if (plugins) {
    const shell = makePhone(plugins, flags);
    running.add({ close: async () => shell.stop() });
    const page = await shell.start();
    shells.set(page, shell);
    return page;
  }
  const site = await preview({
    configFile: false,
    root: APP_FOLDER,
    logLevel: 'silent',
    preview: { host: 'localhost', port: 0 },
  });
  running.add(site);
  const home = makeHome();
  if (refusesStorage) {
    const profile = { default_content_setting_values: { cookies: 2 } };
    mkdirSync(join(home, 'Default'));
    writeFileSync(join(home, 'Default', 'Preferences'), JSON.stringify({ profile }));
  }
  const browser = await openPhoneBrowser(home, flags);
  running.add(browser);
  const page = browser.pages()[0] ?? (await browser.newPage());
  await page.goto(site.resolvedUrls?.local[0] ?? '');
  return page;
}

export async function closePhones(): Promise<void> {
  await Promise.all([...running].map((part) => part.close()));
  running.clear();
}

/** Presses the phone's Back. */
export async function goBack(page: Page): Promise<void> {
  const shell = shells.get(page);
  if (shell) await shell.emit('App', 'backButton', { canGoBack: false });
  else await page.goBack();
}

/** The keyboard comes up or goes, and the page is that much lower. */
export function setKeyboard(page: Page, isOpen: boolean): Promise<void> {
  const height = SCREEN.height - (isOpen ? KEYBOARD_PX : 0);
  return page.setViewportSize({ ...SCREEN, height });
}

/** Rests a finger there, for so long or until something has happened. */
export async function hold(target: Locator, until: number | Locator = LONG_PRESS_MS) {
  const page = target.page();
  // What was just opened or closed may still move it.
  await (await target.elementHandle())?.waitForElementState('stable');
  const box = await target.boundingBox();
  if (!box) throw new Error('nothing to touch');
  const finger = { x: box.x + Math.min(box.width / 2, 60), y: box.y + box.height / 2 };
  const screen = await page.context().newCDPSession(page);
  await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [finger] });
  if (typeof until === 'number') await page.waitForTimeout(until);
  else await until.waitFor();
  await screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await screen.detach();
}

/** What a finger would miss on this screen, and what makes it scroll or zoom sideways. */
export function awkwardParts(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const NEEDED_PX = 40;
    const parts = [...document.querySelectorAll<HTMLElement>('button, a, input, textarea')];
    const awkward = parts.filter((part) => {
      const { left, top, width, height } = part.getBoundingClientRect();
      const [x, y] = [left + width / 2, top + height / 2];
      const isHit = (right: number, down: number) => {
        const hit = document.elementFromPoint(x + right, y + down);
        return hit !== null && (part.contains(hit) || hit.closest('label')?.contains(part));
      };
      if (!part.checkVisibility({ visibilityProperty: true }) || !isHit(0, 0)) return false;
      const reach = NEEDED_PX / 2 - 1;
      const isSmall = ![isHit(-reach, 0), isHit(reach, 0), isHit(0, -reach), isHit(0, reach)].every(
        Boolean,
      );
      const isWritten = part.matches(
        'textarea, input:not([type=range], [type=radio], [type=checkbox])',
      );
      return isSmall || (isWritten && Number.parseFloat(getComputedStyle(part).fontSize) < 16);
    });
    const isWide = document.documentElement.scrollWidth > innerWidth;
    return [
      ...awkward.map((part) => part.outerHTML.slice(0, 120)),
      ...(isWide ? ['the page'] : []),
    ];
  });
}
