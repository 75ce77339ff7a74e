import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { build } from 'vite';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { findChromium } from '../../../scripts/chromium.mjs';

const sourceOf = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** What the client does with its settings at the start, and then the changes one by one. */
const CLIENT = `
  import { recordsCopied } from '${sourceOf('../../platform/record-copies.ts')}';
  import { restoreRecords } from '${sourceOf('../../platform/restore-records.ts')}';
  globalThis.changeSettings = async (changes) => {
    await restoreRecords();
    const { loadProfile } = await import('${sourceOf('../../platform/profile.ts')}');
    const { useSettings } = await import('${sourceOf('../../platform/settings.ts')}');
    const { settings } = await loadProfile();
    if (Object.keys(settings).length > 0) useSettings.getState().applyFromDisk(settings);
    for (const change of changes) useSettings.getState().patch(change);
    // Some milliseconds: no write outruns a kill in the very moment of the change.
    await recordsCopied();
    return useSettings.getState();
  };`;

/** Where the host's program finds its packages. */
const HOST_FOLDER = sourceOf(`../../../node_modules/.settings-host-${process.pid}`);

let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'settings-'));
  writeFileSync(join(folder, 'client.js'), CLIENT);
  writeFileSync(join(folder, 'index.html'), '<script type="module" src="./client.js"></script>');
  const common = { configFile: false, logLevel: 'silent', base: './' } as const;
  await build({ ...common, root: folder, build: { outDir: 'page' } });
  await build({
    ...common,
    build: {
      ssr: sourceOf('./window.fixture.ts'),
      outDir: HOST_FOLDER,
      rollupOptions: { output: { entryFileNames: 'host.mjs' } },
    },
  });
});
afterAll(() => {
  for (const path of [folder, HOST_FOLDER]) rmSync(path, { recursive: true, force: true });
});

/** Starts everything, changes settings, and kills it all as soon as the client has stored them. */
async function startAndKill(changes: object[] = []): Promise<Record<string, unknown>> {
  const page = pathToFileURL(join(folder, 'page', 'index.html')).href;
  const args = [join(HOST_FOLDER, 'host.mjs'), folder, findChromium() ?? '', page];
  const host = spawn(process.execPath, [...args, JSON.stringify(changes)], {
    // A group of its own, so that one signal ends Chromium with it.
    detached: true,
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  let output = '';
  host.stdout.on('data', (chunk) => {
    output += chunk;
    if (output.endsWith('\n')) process.kill(-(host.pid ?? 0), 'SIGKILL');
  });
  await new Promise((resolve) => host.on('exit', resolve));
  try {
    // A host that failed has left its Chromium behind.
    process.kill(-(host.pid ?? 0), 'SIGKILL');
  } catch {
    // All of them are gone, as they should be.
  }
  for (const name of ['SingletonLock', 'DevToolsActivePort']) {
    rmSync(join(folder, 'browser', name), { force: true });
  }
  return JSON.parse(output);
}

it('finds three changed settings after the host was killed at once, and again after that', async () => {
  for (const name of ['browser', 'profile']) {
    rmSync(join(folder, name), { recursive: true, force: true });
  }
  const chosen = { openAtLogin: false, closeToTray: false, nickColor: '#aabbcc' };
  const changes = Object.entries(chosen).map(([key, value]) => ({ [key]: value }));
  expect(await startAndKill(changes)).toMatchObject(chosen);
  expect(await startAndKill()).toMatchObject(chosen);
  expect(await startAndKill()).toMatchObject(chosen);
}, 180_000);
