import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { HostHandlers, TunnelStartResult } from '../../common/bridge';
import { findTailscaleLoginUrl } from '../../common/tailscale-login';
import { powerShell } from '../windows/powershell';
import { hostSystem } from '../windows/system';
import type { HiddenProgram } from './run-hidden';

const STATUS_LIMIT_MS = 8000;
/** Longer than Tailscale itself waits for somebody to log in. */
const START_LIMIT_MS = 30_000;

const PROGRAM_FOLDERS = ['ProgramW6432', 'ProgramFiles', 'ProgramFiles(x86)'];
const TAILSCALE_STATUS_ARGS = ['status', '--json'];
const TAILSCALE_UP_ARGS = [
  ...['up', '--unattended', '--accept-dns=false', '--accept-routes=false', '--timeout=20s'],
];
const SSHD_STATE_SCRIPT = sshdScript('');
const SSHD_START_SCRIPT = sshdScript('Start-Service -Name sshd');

const NOTHING: TunnelStartResult = { text: '', error: '', code: null };

interface TunnelOptions {
  run: (program: HiddenProgram, limitMs: number) => Promise<TunnelStartResult>;
  openExternal: (url: string) => Promise<void>;
  log: (text: string) => void;
}

/** Two ways into this computer that others have made: Windows' own SSH service, and Tailscale. */
export function createTunnels({ run, openExternal, log }: TunnelOptions) {
  async function start(kind: 'ssh' | 'tailscale'): Promise<TunnelStartResult> {
    if (kind === 'ssh') return run(powerShell(SSHD_START_SCRIPT), START_LIMIT_MS);
    const program = findTailscale();
    if (!program) return { ...NOTHING, error: 'missing' };
    return run({ program, args: TAILSCALE_UP_ARGS }, START_LIMIT_MS);
  }

  return {
    async linkTunnels() {
      log('tunnels');
      const system = hostSystem();
      const isWindows = system === 'win32';
      const program = isWindows && findTailscale();
      const [ssh, tailscale] = await Promise.all([
        isWindows ? run(powerShell(SSHD_STATE_SCRIPT), STATUS_LIMIT_MS) : NOTHING,
        program ? run({ program, args: TAILSCALE_STATUS_ARGS }, STATUS_LIMIT_MS) : NOTHING,
      ]);
      return {
        platform: system,
        sshText: ssh.text,
        sshError: ssh.error,
        tsFound: Boolean(program),
        tsText: tailscale.text,
        tsError: tailscale.error,
      };
    },

    async linkTunnelStart(kind) {
      const isKnown = kind === 'ssh' || kind === 'tailscale';
      log(`tunnel-start ${isKnown ? kind : 'no'}`);
      return isKnown && hostSystem() === 'win32' ? start(kind) : NOTHING;
    },

    async linkTunnelOpen(text) {
      const url = typeof text === 'string' ? findTailscaleLoginUrl(text) : null;
      if (!url) return false;
      return openExternal(url).then(
        () => true,
        () => false,
      );
    },
  } satisfies HostHandlers<'linkTunnels' | 'linkTunnelStart' | 'linkTunnelOpen'>;
}

function findTailscale(): string | undefined {
  return PROGRAM_FOLDERS.flatMap((name) => process.env[name] ?? [])
    .map((folder) => join(folder, 'Tailscale', 'tailscale.exe'))
    .find((path) => existsSync(path));
}

/** Prints the state of the service, after `first`. */
function sshdScript(first: string): string {
  return `
$ErrorActionPreference = 'Stop'
$OutputEncoding = [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
try {
  ${first}
  'STATE=' + (Get-Service -Name sshd).Status
} catch {
  'STATE=error'
  # Messages come in the system's language. These two have to be known in any.
  if ($_.FullyQualifiedErrorId -like 'NoServiceFound*') { 'Cannot find any service' }
  for ($reason = $_.Exception; $reason; $reason = $reason.InnerException) {
    if ($reason.NativeErrorCode -eq 5) { 'Access is denied' }
    $reason.Message
  }
}`;
}
