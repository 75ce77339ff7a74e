import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { decodeConsoleText, type HiddenProgram, runHidden } from './run-hidden';
import { createTunnels } from './tunnels';

const LOGIN = 'https://login.tailscale.com/a/1b2c3d';

let programs = '';

beforeEach(() => {
  programs = mkdtempSync(join(tmpdir(), 'household-tunnels-'));
  for (const name of ['ProgramW6432', 'ProgramFiles', 'ProgramFiles(x86)']) vi.stubEnv(name, '');
  vi.stubEnv('ProgramFiles', programs);
  vi.stubEnv('ORVANTA_SYSTEM', 'win32');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(programs, { recursive: true });
});

/** A computer on which each program says its own name and what it was told. */
function makeTunnels({ hasTailscale = true } = {}) {
  const tailscale = join(programs, 'Tailscale', 'tailscale.exe');
  if (hasTailscale) {
    mkdirSync(join(programs, 'Tailscale'));
    writeFileSync(tailscale, '');
  }
  const ran: string[] = [];
  const opened: string[] = [];
  const log = vi.fn();
  const run = async ({ program, args, env }: HiddenProgram, limitMs: number) => {
    const isTailscale = program === tailscale;
    const orders = isTailscale
      ? args.join(' ')
      : /Start-Service|Get-Service/.exec(`${env?.ORVANTA_SCRIPT}`)?.[0];
    const name = isTailscale ? 'tailscale' : 'powershell';
    ran.push(`${name} ${orders} ${limitMs}`);
    return { text: `${name} text`, error: `${name} error`, code: 0 };
  };
  const openExternal = async (url: string) => {
    if (opened.push(url) > 1) throw new Error('no browser');
  };
  return { ...createTunnels({ run, openExternal, log }), ran, opened, log };
}

it('reads both states, and starts what is asked for', async () => {
  const { linkTunnels, linkTunnelStart, ran, log } = makeTunnels();
  expect(await linkTunnels()).toEqual({
    platform: 'win32',
    sshText: 'powershell text',
    sshError: 'powershell error',
    tsFound: true,
    tsText: 'tailscale text',
    tsError: 'tailscale error',
  });
  expect(await linkTunnelStart('ssh')).toMatchObject({ text: 'powershell text', code: 0 });
  await linkTunnelStart('tailscale');
  expect(ran).toEqual([
    'powershell Get-Service 8000',
    'tailscale status --json 8000',
    'powershell Start-Service 30000',
    'tailscale up --unattended --accept-dns=false --accept-routes=false --timeout=20s 30000',
  ]);
  for (const kind of ['ssh; calc', 'constructor', null]) {
    expect(await linkTunnelStart(kind)).toEqual({ text: '', error: '', code: null });
  }
  expect(ran).toHaveLength(4);
  expect(log.mock.calls.flat().slice(-2)).toEqual(['tunnel-start no', 'tunnel-start no']);
});

it('says that a program is missing, and runs none on other systems', async () => {
  const { linkTunnels, linkTunnelStart, ran } = makeTunnels({ hasTailscale: false });
  expect(await linkTunnels()).toMatchObject({ tsFound: false, tsText: '', tsError: '' });
  expect(await linkTunnelStart('tailscale')).toMatchObject({ error: 'missing' });
  vi.stubEnv('ORVANTA_SYSTEM', 'linux');
  expect(await linkTunnels()).toMatchObject({ platform: 'linux', sshText: '', tsFound: false });
  expect(await linkTunnelStart('ssh')).toEqual({ text: '', error: '', code: null });
  expect(ran).toEqual(['powershell Get-Service 8000']);
});

it('opens the login page and nothing else', async () => {
  const { linkTunnelOpen, opened } = makeTunnels();
  expect(await linkTunnelOpen(7)).toBe(false);
  expect(await linkTunnelOpen('https://example.org/a/1b2c3d')).toBe(false);
  expect(await linkTunnelOpen(`Войдите: ${LOGIN}?x=1`)).toBe(true);
  expect(await linkTunnelOpen(LOGIN)).toBe(false);
  expect(opened).toEqual([LOGIN, LOGIN]);
});

it.each([
  [
    'says and ends with 3',
    `console.log('да'); console.error('нет'); process.exitCode = 3`,
    'да\n',
    /^нет$/,
    3,
  ],
  [
    'has read its input',
    `process.stdin.on('end', () => console.log('1')).resume()`,
    '1\n',
    /^$/,
    0,
  ],
  ['never answers', `console.log('1'); setInterval(() => {}, 9e3)`, '1\n', /Command failed/, null],
  [
    'leaves one behind',
    `const { spawn } = require('child_process');
     spawn('sleep', ['5'], { stdio: 'inherit', detached: true }).unref()`,
    '',
    /^$/,
    0,
  ],
  ['says too much', `console.log('x'.repeat(2 ** 21))`, 'x'.repeat(64_000), /maxBuffer/, null],
])('answers for a program that %s', async (_what, script, text, error, code) => {
  const answer = await runHidden({ program: process.execPath, args: ['-e', script] }, 2000);
  expect(answer).toEqual({ text, error: expect.stringMatching(error), code });
});

it('answers for a program that does not exist', async () => {
  const answer = await runHidden({ program: join(programs, 'none'), args: [] }, 2000);
  expect(answer).toMatchObject({ text: '', error: expect.stringContaining('ENOENT'), code: null });
});

it.each([
  ['STATE=Stopped', 'utf8', '', 'STATE=Stopped'],
  ['STATE=Stopped', 'utf16le', '', 'STATE=Stopped'],
  ['служба', 'utf16le', '\ufeff', 'служба'],
  ['служба', 'utf8', '\ufeff', 'служба'],
  // Too short to tell.
  ['abc', 'utf16le', '', 'a\0b\0c\0'],
] as const)('reads %j as %s', (text, encoding, mark, read) => {
  expect(decodeConsoleText(Buffer.from(mark + text, encoding))).toBe(read);
});
