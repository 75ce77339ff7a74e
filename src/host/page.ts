import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { BrowserWindow } from 'electron';
import type { HostLog } from './log';

const DEVELOPMENT_PAGE = 'http://127.0.0.1:5173/';
const MOST_ATTEMPTS = 60;
const ATTEMPT_GAP_MS = 250;
const INSTALLED_PAGE = join(import.meta.dirname, '..', 'dist', 'index.html');

/** The client's page: the built one, or in a development run whatever ORVANTA_PAGE names. */
export function pageAddress(isDevelopmentRun: boolean): string {
  if (!isDevelopmentRun) return pathToFileURL(INSTALLED_PAGE).href;
  const address = new URL(process.env.ORVANTA_PAGE || DEVELOPMENT_PAGE);
  // The name may lead to an address on which the development server doesn't listen.
  if (address.hostname === 'localhost') address.hostname = '127.0.0.1';
  return address.href;
}

export async function loadPage(
  window: BrowserWindow,
  address: string,
  isDevelopmentRun: boolean,
  log: HostLog,
): Promise<void> {
  if (!isDevelopmentRun) {
    window.webContents.on('did-fail-load', (_event, code, description, url) =>
      log.main(`FAIL-LOAD ${code} ${description} ${url}`),
    );
    log.main(`loading ${INSTALLED_PAGE}`);
    // By the very address that the bridge knows as its own: another spelling would get no answer.
    await window.loadURL(address);
    return;
  }
  // The development server may still be starting.
  for (let attempt = 1; ; attempt++) {
    try {
      await window.loadURL(address);
      log.main(`loaded ${address} attempt=${attempt}`);
      break;
    } catch (error) {
      if (window.isDestroyed()) return;
      if (attempt < MOST_ATTEMPTS) await setTimeout(ATTEMPT_GAP_MS);
      else {
        log.main(`FAILED load ${address} ${error}`);
        throw error;
      }
    }
  }
  if (process.env.ORVANTA_DEBUG === '1') window.webContents.openDevTools({ mode: 'detach' });
}
