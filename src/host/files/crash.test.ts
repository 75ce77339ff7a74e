/*
 * Checks that what the stores have confirmed survives when the writing process is killed. The
 * fixture is bundled once into a program that Node can run; each round starts it on the same data
 * folder, kills it, and compares the counts it printed with what fresh stores read from disk. So
 * later rounds begin with the files that earlier kills left behind.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'vite';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { ACCOUNT, CHAT, type Progress } from './busy-host.fixture';
import { createHistory } from './history';
import { createOmemoStore } from './omemo-store';
import { createProfile } from './profile';

const ROUNDS = 12;

let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'crash-'));
  await build({
    configFile: false,
    logLevel: 'silent',
    build: {
      ssr: fileURLToPath(new URL('./busy-host.fixture.ts', import.meta.url)),
      outDir: join(folder, 'program'),
      rollupOptions: { output: { entryFileNames: 'host.mjs' } },
    },
  });
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** Starts a busy host and kills it a moment after it has answered for something of everything. */
function killBusyHost(data: string, afterMs: number): Promise<Progress> {
  // The fixture writes only with this variable set, so importing its constants above starts
  // nothing.
  const env = { ...process.env, BUSY_HOST: '1' };
  const program = join(folder, 'program', 'host.mjs');
  const host = spawn(process.execPath, [program, data], { env, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  let errors = '';
  host.stdout.on('data', (chunk) => {
    // Only the chunk that completes the three names starts the timer, so the kill is scheduled
    // once.
    const isFirst = !hasAll(output);
    output += chunk;
    if (isFirst && hasAll(output)) setTimeout(() => host.kill('SIGKILL'), afterMs);
  });
  host.stderr.on('data', (chunk) => {
    errors += chunk;
  });
  return new Promise((resolve, reject) => {
    // Unlike "exit", "close" waits until the output streams have ended, so the last printed counts
    // are included.
    host.on('close', (_code, signal) => {
      if (signal !== 'SIGKILL') return reject(new Error(errors));
      const progress = { settings: 0, keys: 0, messages: 0 };
      // Later lines overwrite earlier ones, which leaves the last count of each name. A line cut
      // off before its newline doesn't match.
      for (const [, name, count] of output.matchAll(/^(\w+) (\d+)\n/gm)) {
        progress[name as keyof Progress] = Number(count);
      }
      resolve(progress);
    });
  });
}

const hasAll = (output: string) =>
  ['settings', 'keys', 'messages'].every((name) => output.includes(name));

it('loses nothing it has answered for when the host is killed while it writes', async () => {
  const data = join(folder, 'data');
  const log = vi.fn();
  const openFolder = async () => '';
  const secureStorage = {
    isEncryptionAvailable: () => false,
    encryptString: () => Buffer.alloc(0),
    decryptString: () => '',
  };
  for (let round = 0; round < ROUNDS; round++) {
    // The delay grows from 0 to 77 ms, so the kills fall at different moments of the writing.
    const answered = await killBusyHost(data, round * 7);

    // Each of them is whole, and is what was answered last or the write that followed.
    const profile = createProfile({ folder: data, log, openFolder, secureStorage }).handlers;
    const { settings } = await profile.profileLoad();
    // The kill can fall between a finished write and its printed line: after an answered 41 the
    // disk may hold 41 or 42.
    expect([answered.settings, answered.settings + 1]).toContain(settings.count);

    const loaded = await createOmemoStore({ folder: data, log }).handlers.omemoLoad(ACCOUNT);
    expect([answered.keys, answered.keys + 1]).toContain(loaded.snapshot?.count);

    const { chats } = await createHistory({ folder: data, log }).handlers.historyGetAll(ACCOUNT);
    const [first] = chats[CHAT] as { count: number }[];
    expect([answered.messages, answered.messages + 1]).toContain(first?.count);
    // The length must belong to the same write as the count: count 7 gives 500 + 1 messages.
    expect(chats[CHAT]).toHaveLength(500 + ((first?.count ?? 0) % 3));
  }
  const names = readdirSync(data, { recursive: true, encoding: 'utf8' });
  expect(names.filter((name) => name.includes('.aside-'))).toEqual([]);
}, 120_000);
