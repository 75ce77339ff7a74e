import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

// The shell becomes the program itself. The reader it leaves behind ends the program as soon as
// the pipe from this process closes, so nothing outlives a killed test run.
const WITH_LIFELINE = 'exec 3<&0; (cat <&3; kill $$) >/dev/null 2>&1 & exec "$@" </dev/null 3<&-';

/** Starts a program that ends when this process does, however that ends. */
export function startProgram(program, args, options = {}) {
  const child = spawn('sh', ['-c', WITH_LIFELINE, 'sh', program, ...args], {
    ...options,
    stdio: ['pipe', 'pipe', 'pipe'],
  });
  let output = '';
  const keep = (chunk) => {
    output = (output + chunk).slice(-20_000);
  };
  child.stdout.on('data', keep);
  child.stderr.on('data', keep);
  child.stdin.on('error', () => {});
  // The caller decides how long this process lives; a test run must be able to end by itself.
  for (const handle of [child, child.stdin, child.stdout, child.stderr]) handle.unref();
  const ended = once(child, 'exit')
    .catch(() => {})
    .finally(() => child.stdin.destroy());
  return {
    ended,
    output: () => output,
    isRunning: () => child.exitCode === null && child.signalCode === null,
    /** For the last moment of this process, when nothing can be waited for. */
    kill: () => child.kill('SIGKILL'),
    async stop(signal = 'SIGTERM') {
      if (child.exitCode !== null || child.signalCode !== null) return;
      child.kill(signal);
      const force = setTimeout(() => child.kill('SIGKILL'), 5_000);
      await ended;
      clearTimeout(force);
    },
  };
}

export function isProgramInstalled(name) {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)));
}
