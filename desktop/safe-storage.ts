import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SafeStorage } from 'electron';
import { app } from './app';

type Members = 'isEncryptionAvailable' | 'encryptString' | 'decryptString';

const CIPHER = 'aes-256-gcm';
const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Seals with a key that lies in a file only this user can read. */
export const safeStorage: Pick<SafeStorage, Members> = {
  isEncryptionAvailable: () => true,

  encryptString(text) {
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv(CIPHER, readKey(), iv);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
  },

  decryptString(sealed) {
    const start = IV_BYTES + TAG_BYTES;
    const decipher = createDecipheriv(CIPHER, readKey(), sealed.subarray(0, IV_BYTES));
    decipher.setAuthTag(sealed.subarray(IV_BYTES, start));
    return decipher.update(sealed.subarray(start), undefined, 'utf8') + decipher.final('utf8');
  },
};

function readKey(): Buffer {
  const path = join(app.getPath('userData'), 'secure-storage.key');
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    // Fails when there is a key, which then stays what it is.
    writeFileSync(path, randomBytes(32), { flag: 'wx', mode: 0o600 });
  } catch {
    // The usual case.
  }
  return readFileSync(path);
}
