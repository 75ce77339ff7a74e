import { fileURLToPath } from 'node:url';
import { buildApp } from '../scripts/build.mjs';

/** A folder of its own: a developer's open application must not lose its files to the tests. */
export const APP_FOLDER = fileURLToPath(new URL('../dist-e2e', import.meta.url));

export async function setup(): Promise<void> {
  await buildApp({ folder: APP_FOLDER, runtime: 'desktop' });
}
