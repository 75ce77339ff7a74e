import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';

/** A folder of its own: a developer's open application must not lose its files to the tests. */
export const APP_FOLDER = fileURLToPath(new URL('../dist-e2e', import.meta.url));

export function setup(): void {
  const program = fileURLToPath(new URL('../scripts/build.mjs', import.meta.url));
  // Vitest's own NODE_ENV would give a client for developers.
  const env = { ...process.env, NODE_ENV: 'production' };
  execFileSync(process.execPath, [program, '--desktop', `--folder=${APP_FOLDER}`], {
    env,
    stdio: 'inherit',
  });
}
