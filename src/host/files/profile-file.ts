import { readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { SettingsRecord } from '../../common/bridge';
import { isRecord } from '../../common/record';
import { errorText, hasCode, isHeld, patiently, replaceFile, setAside } from './replace-file';

/** The account as it lies on the disk. */
export interface DiskAccount {
  user: string;
  domain: string;
  rememberPassword: boolean;
  autoLogin: boolean;
  /** Sealed by the system's secure storage, in base64. */
  passwordEnc?: string;
  /** Only in files of older versions. */
  passwordPlain?: string;
}

export interface ProfileFile {
  version: 1;
  settings: SettingsRecord;
  /** Secret settings by key, each sealed like the password. */
  sealedSettings?: Record<string, string>;
  account: DiskAccount | null;
  updatedAt: string;
}

/**
 * "profile.json" with a copy beside it. Only a missing file is an empty profile; one that can't be
 * read is answered from the copy, and kept under another name when the next write replaces it.
 */
export function createProfileStore(folder: string, log: (text: string) => void) {
  const path = join(folder, 'profile.json');
  const copyPath = join(folder, 'profile.copy.json');

  /** Fails while another program holds the file. */
  function readFile(): { profile: ProfileFile; damaged: boolean } {
    try {
      return { profile: parseProfile(readFileSync(path, 'utf8')), damaged: false };
    } catch (error) {
      if (hasCode(error, 'ENOENT')) return { profile: emptyProfile(), damaged: false };
      log(`profile unreadable: ${errorText(error)}`);
      if (isHeld(error)) throw error;
    }
    return { profile: readCopy() ?? emptyProfile(), damaged: true };
  }

  function readCopy(): ProfileFile | null {
    try {
      return parseProfile(readFileSync(copyPath, 'utf8'));
    } catch {
      return null;
    }
  }

  return {
    path,
    /** Fails when neither the file nor its copy can be read now. */
    async read(): Promise<ProfileFile> {
      try {
        return (await patiently(readFile)).profile;
      } catch (error) {
        const copy = readCopy();
        if (copy) return copy;
        throw error;
      }
    },

    /** For who can't wait; in doubt an empty profile. */
    readAtOnce(): ProfileFile {
      try {
        return readFile().profile;
      } catch {
        return readCopy() ?? emptyProfile();
      }
    },

    /** Reads, changes and writes the whole file. Never run two at once. */
    async update(change: (profile: ProfileFile) => ProfileFile): Promise<ProfileFile> {
      const { profile, damaged } = await patiently(readFile);
      const changed = { ...change(profile), updatedAt: new Date().toISOString() };
      const text = JSON.stringify(changed, null, 2);
      if (damaged) log(`unreadable profile kept as ${await setAside(path)}`);
      await replaceFile(path, text);
      await replaceFile(copyPath, text).catch(async (error: unknown) => {
        // An old copy could bring back a forgotten account.
        log(`profile copy failed: ${errorText(error)}`);
        await rm(copyPath, { force: true }).catch(() => undefined);
      });
      return changed;
    },
  };
}

function emptyProfile(): ProfileFile {
  return { version: 1, settings: {}, account: null, updatedAt: new Date().toISOString() };
}

/** Fails on anything that isn't a profile, so that it is treated as damaged and not as empty. */
function parseProfile(text: string): ProfileFile {
  const stored: unknown = JSON.parse(text);
  if (!isRecord(stored)) throw new Error('not a profile');
  const { settings, sealedSettings, account, updatedAt } = stored;
  return {
    version: 1,
    settings: optionalRecord(settings) ?? {},
    sealedSettings: optionalRecord(sealedSettings) as Record<string, string> | undefined,
    account: (optionalRecord(account) as DiskAccount | undefined) ?? null,
    updatedAt: typeof updatedAt === 'string' ? updatedAt : new Date().toISOString(),
  };
}

function optionalRecord(value: unknown): Record<string, unknown> | undefined {
  if (value === undefined || value === null) return undefined;
  if (!isRecord(value)) throw new Error('not a profile');
  return value;
}
