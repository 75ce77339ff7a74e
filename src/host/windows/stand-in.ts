import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * For tests: variables with which a host on any system takes its computer for Windows. `powershell` is a
 * program for Node.js that runs in place of the shell, and finds the script in ORVANTA_SCRIPT. Built
 * applications get them by `launch({ env })`, code in the test's own process by `vi.stubEnv()`.
 */
export function pretendWindows(folder: string, powershell: string): Record<string, string> {
  const programs = join(folder, 'System32', 'WindowsPowerShell', 'v1.0');
  mkdirSync(programs, { recursive: true });
  const text = `#!/bin/sh\nexec '${process.execPath}' '${powershell}' "$@"\n`;
  writeFileSync(join(programs, 'powershell.exe'), text, { mode: 0o755 });
  return { ORVANTA_SYSTEM: 'win32', SystemRoot: folder };
}
