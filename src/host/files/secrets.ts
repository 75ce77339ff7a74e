/** The members of Electron's `safeStorage` that seal and open a text for this user on this machine. */
export interface SecureStorage {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Buffer;
  decryptString(sealed: Buffer): string;
}

/** The sealed text in base64, or null when it can't be sealed: then it must not be stored at all. */
export function seal(storage: SecureStorage, text: string): string | null {
  try {
    if (!storage.isEncryptionAvailable()) return null;
    return storage.encryptString(text).toString('base64');
  } catch {
    return null;
  }
}

/** The text, or null when the storage is locked or the seal is another user's. */
export function reveal(storage: SecureStorage, sealed: unknown, what: string): string | null {
  if (typeof sealed !== 'string' || sealed === '') return null;
  try {
    return storage.decryptString(Buffer.from(sealed, 'base64'));
  } catch (error) {
    console.error(`[main] ${what} decrypt failed`, error);
    return null;
  }
}
