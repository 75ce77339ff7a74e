import { spawn } from 'node:child_process';
import { join } from 'node:path';

/** The system takes no longer variable. */
const LONGEST_SCRIPT = 32_000;

/**
 * How to run a script in Windows' own shell. It never lies in a file, where another program could change
 * it before it runs, and the shell is named by its full path for the same reason. Whatever the script
 * needs to know stands in it, or comes by its standard input, which the shell leaves alone.
 */
export function powerShell(script: string) {
  if (script.length > LONGEST_SCRIPT) throw new Error('the script is too long to be handed over');
  const folder = join('System32', 'WindowsPowerShell', 'v1.0');
  return {
    program: join(process.env.SystemRoot ?? 'C:\\Windows', folder, 'powershell.exe'),
    args: [
      ...['-NoProfile', '-NonInteractive', '-InputFormat', 'None'],
      ...['-Command', '& ([ScriptBlock]::Create($env:ORVANTA_SCRIPT))'],
    ],
    env: { ...process.env, ORVANTA_SCRIPT: script },
  };
}

/** Runs a script that reads nothing. */
export function startPowerShell(script: string) {
  const { program, args, env } = powerShell(script);
  return spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
}
