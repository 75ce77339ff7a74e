import { copyFileSync, linkSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';

export interface InstallNote {
  /** The version is handed to the installer. */
  write(version: string): void;
  /** The version that was to be installed and isn't, or null. Asked again, it has forgotten. */
  takeFailed(): string | null;
}

/**
 * Remembers in a file what this process can't wait for: it has ended when the installer begins, or
 * when a virus scanner keeps it from beginning.
 */
export function createInstallNote(file: string, runningVersion: string): InstallNote {
  return {
    write(version) {
      try {
        writeFileSync(file, version);
      } catch {
        // The installation is worth more than the note about it.
      }
    },
    takeFailed() {
      try {
        const version = readFileSync(file, 'utf8');
        rmSync(file);
        return version === runningVersion ? null : version;
      } catch {
        return null;
      }
    },
  };
}

/**
 * An AppImage is deleted before the new one is written in its place, which a full disk cuts short.
 * So it keeps a second name until then, and gets the first one back when the installation fails.
 */
export function keepingProgram(program: string | undefined, install: () => boolean): boolean {
  if (!program) return install();
  const kept = `${program}.old`;
  if (!keepAs(kept, program)) return false;
  const isInstalled = install();
  if (isInstalled) rmSync(kept, { force: true });
  else renameSync(kept, program);
  return isInstalled;
}

function keepAs(kept: string, program: string): boolean {
  try {
    rmSync(kept, { force: true });
    try {
      linkSync(program, kept);
    } catch {
      // Some disks know no second names.
      copyFileSync(program, kept);
    }
    return true;
  } catch {
    return false;
  }
}
