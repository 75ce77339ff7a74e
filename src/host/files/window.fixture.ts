/*
 * Runs the host's profile handlers together with a real headless Chromium, for a test that kills
 * both. It starts the browser, offers the handlers to the page, loads it, applies the given
 * changes and prints the resulting settings as one line of JSON.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { type Browser, chromium } from 'playwright-core';
import { QUIET_BROWSER_FLAGS } from '../../../scripts/chromium.mjs';
import { createProfile } from './profile';

/** A host with a real page in a real window, as far as settings need them. */
async function open([folder = '', program = '', page = '', changes = '[]']: string[]) {
  const { handlers } = createProfile({
    folder: join(folder, 'profile'),
    log: () => undefined,
    openFolder: async () => '',
    secureStorage: {
      isEncryptionAvailable: () => false,
      encryptString: () => Buffer.alloc(0),
      decryptString: () => '',
    },
  });
  const [context] = (await startChromium(program, join(folder, 'browser'))).contexts();
  if (!context) throw new Error('Chromium has no window');
  const members = ['profileLoad', 'profileSaveSettings'] as const;
  for (const name of members) {
    await context.exposeBinding(`host_${name}`, (_source, settings) => handlers[name](settings));
  }
  // Runs ahead of the page's own scripts, so it has to be added before goto. The names go in as an
  // argument because the function is sent over as text and can't see the variables out here.
  await context.addInitScript((names) => {
    const world = globalThis as unknown as Record<string, unknown>;
    const offered = names.map((name) => [name, world[`host_${name}`]]);
    world.ruredazidar = { platform: 'win32', ...Object.fromEntries(offered) };
  }, members);
  const window = await context.newPage();
  await window.goto(page);
  const settings = await window.evaluate((text) => {
    const client = globalThis as unknown as { changeSettings(changes: unknown[]): Promise<object> };
    return client.changeSettings(JSON.parse(text));
  }, changes);
  // The line break at the end is what the test waits for before it kills the group, so nothing
  // else may go to standard output.
  console.log(JSON.stringify(settings));
}

/** A child of this very process, so that both can be killed in one moment. */
async function startChromium(program: string, folder: string): Promise<Browser> {
  const flags = ['--headless', '--no-sandbox', '--allow-file-access-from-files'];
  const data = [`--user-data-dir=${folder}`, '--remote-debugging-port=0'];
  spawn(program, [...QUIET_BROWSER_FLAGS, ...flags, ...data], { stdio: 'ignore' });
  const portFile = join(folder, 'DevToolsActivePort');
  // The file can exist before its first line is complete, hence the wait for a line break. One
  // left from an earlier run would be taken for the new one, so it has to be deleted between
  // starts.
  while (!existsSync(portFile) || !readFileSync(portFile, 'utf8').includes('\n')) await sleep(20);
  const [port] = readFileSync(portFile, 'utf8').split('\n');
  // Counts from 5 down to 0, which makes six tries of at most ten seconds each.
  for (let triesLeft = 5; ; triesLeft--) {
    try {
      return await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 10_000 });
    } catch (error) {
      // A Chromium that has only just started sometimes never answers its first visitor.
      if (triesLeft === 0) throw error;
    }
  }
}

await open(process.argv.slice(2));
