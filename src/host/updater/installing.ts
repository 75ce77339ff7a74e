import { readFileSync, rmSync, writeFileSync } from 'node:fs';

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
