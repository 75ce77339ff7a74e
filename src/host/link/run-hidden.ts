import { type ExecFileException, execFile } from 'node:child_process';
import type { TunnelStartResult } from '../../common/bridge';

export interface HiddenProgram {
  program: string;
  args: readonly string[];
  env?: NodeJS.ProcessEnv;
}

const MOST_OUTPUT_BYTES = 1024 * 1024;
const LONGEST_TEXT = 64_000;
const LONGEST_ERROR = 4000;

/** Runs a program without a shell and without a window. Every outcome is an answer, also none in time. */
export function runHidden(
  { program, args, env }: HiddenProgram,
  limitMs: number,
): Promise<TunnelStartResult> {
  return new Promise((resolve) => {
    const options = { env, timeout: limitMs, maxBuffer: MOST_OUTPUT_BYTES, windowsHide: true };
    const child = execFile(
      program,
      args,
      { ...options, encoding: 'buffer' },
      (failure, output, errors) => {
        const code = exitCode(failure);
        const reason = code === null && failure ? failure.message : '';
        const error = `${decodeConsoleText(errors)}\n${reason}`.trim().slice(0, LONGEST_ERROR);
        resolve({ text: decodeConsoleText(output), error, code });
      },
    );
    // Some programs read until it ends before they do anything.
    child.stdin?.end();
  });
}

/** Null when the program didn't end by itself, or didn't even start. */
function exitCode(failure: ExecFileException | null): number | null {
  if (!failure) return 0;
  return typeof failure.code === 'number' ? failure.code : null;
}

/** Programs of Windows write UTF-8 or UTF-16, not always with a mark in front that says which. */
export function decodeConsoleText(bytes: Uint8Array): string {
  const hasMark = bytes[0] === 0xff && bytes[1] === 0xfe;
  const high = bytes.subarray(0, 16).filter((_byte, index) => index % 2 === 1);
  const isWide = hasMark || (high.length >= 4 && high.every((byte) => byte === 0));
  return new TextDecoder(isWide ? 'utf-16le' : 'utf-8').decode(bytes).slice(0, LONGEST_TEXT);
}
