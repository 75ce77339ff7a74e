import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

// The tests run in processes that inherit it from the one that builds.
process.env.HOUSEHOLD_TEST_BUILD ??= mkdtempSync(join(tmpdir(), 'household-build-'));

/** One for each run: another build must not take away the files of an application under test. */
export const APP_FOLDER = process.env.HOUSEHOLD_TEST_BUILD;

/** Nothing outside this machine. */
const RADAR_TARGETS = 'A home=https://home.household.test/,C abroad=https://abroad.household.test/';

/** Builds the application, and answers with what deletes it. */
export function setup(): () => void {
  buildApp(APP_FOLDER);
  return () => rmSync(APP_FOLDER, { recursive: true, force: true });
}

/** Nobody answers there but the tests. */
export const MAP_TILES_URL = 'https://tiles.household.test';

/** A build of one's own has other values fixed in it. */
export function buildApp(folder: string, values: Record<string, string> = {}): void {
  const program = fileURLToPath(new URL('../scripts/build.mjs', import.meta.url));
  // Vitest's own NODE_ENV would give a client for developers.
  const env = {
    NODE_ENV: 'production',
    VITE_RADAR_TARGETS: RADAR_TARGETS,
    VITE_MAP_TILES_URL: MAP_TILES_URL,
    ...values,
  };
  execFileSync(process.execPath, [program, '--desktop', `--folder=${folder}`], {
    env: { ...process.env, ...env },
    stdio: 'inherit',
  });
}
