/*
 * Answers the client's requests to load and save settings and the remembered account, sealing
 * secrets before they reach the disk and opening them on the way back. Handlers that read or
 * change the file queue under its path, and each change is a function applied to the profile just
 * read, so overlapping saves don't undo each other. The two readers for the host's start skip the
 * queue. Loading may also write, when it finds secrets in the clear that can now be sealed.
 */
import { mkdir } from 'node:fs/promises';
import type { HostHandlers, SavedAccount, SettingsRecord } from '../../common/bridge';
import { createQueues } from '../../common/queues';
import { isRecord } from '../../common/record';
import { SEALED_SETTINGS } from '../../common/sealed-settings';
import { createProfileStore, type DiskAccount, type ProfileFile } from './profile-file';
import { errorText, removeAsides, removeLeftovers } from './replace-file';
import { reveal, type SecureStorage, seal } from './secrets';

type ProfileHandlers = HostHandlers<
  | 'profileLoad'
  | 'profileSaveSettings'
  | 'profileSaveAccount'
  | 'profileClearAccount'
  | 'profileOpenFolder'
  | 'profilePath'
>;

export interface ProfileOptions {
  /** The identity's folder in the user's documents. */
  folder: string;
  /** Writes a line under "[main]". */
  log: (text: string) => void;
  secureStorage: SecureStorage;
  /** Shows a folder in the system's file manager, or fails. */
  openFolder: (folder: string) => Promise<unknown>;
}

/** The settings' mirror and the remembered account in "profile.json". */
export function createProfile({ folder, log, secureStorage, openFolder }: ProfileOptions) {
  const store = createProfileStore(folder, log);
  const queues = createQueues();
  void queues.run(store.path, () => removeLeftovers(folder));

  function update(change: (profile: ProfileFile) => ProfileFile): Promise<ProfileFile> {
    return queues.run(store.path, () => store.update(change));
  }

  function keepAccount(account: DiskAccount | null): Promise<void> {
    return queues.run(store.path, async () => {
      // Calls the store directly because this task already has its turn in the queue; the removal
      // below belongs to the same turn.
      await store.update((profile) => ({ ...profile, account }));
      // A damaged profile that was set aside may hold the forgotten password too.
      if (!account?.rememberPassword) await removeAsides(store.path);
    });
  }

  const handlers = {
    async profileLoad() {
      const profile = await queues.run(store.path, readSealed);
      const { account, updatedAt } = profile;
      return {
        path: store.path,
        settings: revealSettings(secureStorage, profile),
        account: account && revealAccount(secureStorage, account),
        updatedAt,
      };
    },

    async profileSaveSettings(changes) {
      const { updatedAt } = await update((profile) =>
        mergeSettings(secureStorage, profile, isRecord(changes) ? changes : {}),
      );
      log(`settings saved → ${store.path}`);
      return { path: store.path, updatedAt };
    },

    async profileSaveAccount(request) {
      const account = readAccountRequest(request);
      if (!account) {
        await keepAccount(null);
        return { ok: true, path: store.path };
      }
      const stored = toDiskAccount(secureStorage, account);
      await keepAccount(stored);
      const { user, domain, rememberPassword, autoLogin } = stored;
      log(
        `account saved user=${user} domain=${domain} remember=${rememberPassword} autoLogin=${autoLogin}`,
      );
      // Answers with what was stored, not with what was asked: a password to be remembered comes
      // back empty if it couldn't be sealed.
      return { ok: true, path: store.path, account: revealAccount(secureStorage, stored) };
    },

    async profileClearAccount() {
      await keepAccount(null);
      log('account cleared');
      return { ok: true };
    },

    async profileOpenFolder() {
      await mkdir(folder, { recursive: true });
      await openFolder(folder);
      return folder;
    },

    profilePath: () => store.path,
  } satisfies ProfileHandlers;

  /** Secrets that an older version left in the clear are sealed as soon as the system can do it. */
  async function readSealed(): Promise<ProfileFile> {
    const profile = await store.read();
    // The same object comes back when there is nothing to seal, so an ordinary load writes
    // nothing.
    if (sealOldSecrets(secureStorage, profile) === profile) return profile;
    try {
      // Seals again from scratch, because update reads the file anew and hands over its own
      // profile object.
      return await store.update((current) => sealOldSecrets(secureStorage, current));
    } catch (error) {
      log(`sealing old secrets failed: ${errorText(error)}`);
      return profile;
    }
  }

  return {
    handlers,
    /** For the host's own start, which needs some settings before the platform is ready. */
    readSettings: (): SettingsRecord => store.readAtOnce().settings,
    /** Whose machine this is, without any secret. */
    readAccount(): { user: string; domain: string } | null {
      const { account } = store.readAtOnce();
      // The account's fields were cast and not checked when the file was parsed, so each is made a
      // string here.
      return account && { user: String(account.user ?? ''), domain: String(account.domain ?? '') };
    },
    /** Ends when every write is on the disk. */
    settled: queues.settled,
  };
}

/**
 * Flags must be exactly true, and autoLogin needs rememberPassword as well; a user of spaces alone
 * is no user.
 */
function readAccountRequest(request: unknown): SavedAccount | null {
  if (!isRecord(request) || typeof request.user !== 'string' || !request.user.trim()) return null;
  const { user, domain, password, rememberPassword, autoLogin } = request;
  return {
    user: user.trim(),
    domain: typeof domain === 'string' ? domain.trim() : '',
    password: typeof password === 'string' ? password : '',
    rememberPassword: rememberPassword === true,
    autoLogin: autoLogin === true && rememberPassword === true,
  };
}

/**
 * The password is split off first, so the rest can be stored as it is. The account is kept without
 * it when it isn't to be remembered, is empty or can't be sealed.
 */
function toDiskAccount(storage: SecureStorage, request: SavedAccount): DiskAccount {
  const { password, ...account } = request;
  const passwordEnc = account.rememberPassword && password ? seal(storage, password) : null;
  return passwordEnc ? { ...account, passwordEnc } : account;
}

function revealAccount(storage: SecureStorage, account: DiskAccount): SavedAccount {
  const { passwordEnc, passwordPlain, ...rest } = account;
  if (!account.rememberPassword) return rest;
  // The sealed password wins; the clear one of an older file serves while there is no seal or it
  // can't be opened.
  const password = reveal(storage, passwordEnc, 'passwordEnc') || passwordPlain || '';
  return { ...rest, password };
}

/** The settings as the client knows them, with the secret ones opened. */
function revealSettings(storage: SecureStorage, profile: ProfileFile): SettingsRecord {
  const settings = { ...profile.settings };
  for (const key of SEALED_SETTINGS) {
    const text = reveal(storage, profile.sealedSettings?.[key], key);
    // Where the seal yields no text, a clear value from an older file, if there is one, stays in
    // place.
    if (text !== null) settings[key] = text;
  }
  return settings;
}

/**
 * Keys missing from the changes keep their seal. A secret that does come is first taken out of
 * both places and then put back by case: sealed if it can be, otherwise dropped, unless the file
 * already held that very text in the clear. Empty text deletes a seal that can be opened and
 * leaves one that can't.
 */
function mergeSettings(
  storage: SecureStorage,
  profile: ProfileFile,
  changes: SettingsRecord,
): ProfileFile {
  const settings = { ...profile.settings, ...changes };
  const sealedSettings = { ...profile.sealedSettings };
  for (const key of SEALED_SETTINGS) {
    if (!Object.hasOwn(changes, key)) continue;
    const value = changes[key];
    const before = sealedSettings[key];
    delete settings[key];
    delete sealedSettings[key];
    if (typeof value === 'string' && value !== '') {
      const sealed = seal(storage, value);
      if (sealed) sealedSettings[key] = sealed;
      // What an older version wrote in the clear stays until it can be sealed.
      else if (value === profile.settings[key]) settings[key] = value;
    } else if (before && reveal(storage, before, key) === null) {
      // The client never saw this secret, so its empty text isn't a wish to forget it.
      sealedSettings[key] = before;
    }
  }
  return { ...profile, settings, sealedSettings };
}

function sealOldSecrets(storage: SecureStorage, profile: ProfileFile): ProfileFile {
  const account = profile.account && sealOldPassword(storage, profile.account);
  let { settings, sealedSettings } = profile;
  for (const key of SEALED_SETTINGS) {
    const { [key]: plain, ...rest } = settings;
    if (typeof plain !== 'string') continue;
    const sealed = plain && seal(storage, plain);
    // Null means that sealing isn't possible now, so the clear text stays. Empty text is
    // different: it passes, and the key is dropped without a seal.
    if (sealed === null) continue;
    settings = rest;
    if (sealed) sealedSettings = { ...sealedSettings, [key]: sealed };
  }
  // Comparing references is enough, since settings is replaced whenever a secret is moved and
  // sealedSettings changes only along with it.
  const same = account === profile.account && settings === profile.settings;
  return same ? profile : { ...profile, account, settings, sealedSettings };
}

function sealOldPassword(storage: SecureStorage, account: DiskAccount): DiskAccount {
  const { passwordPlain, ...rest } = account;
  if (passwordPlain === undefined) return account;
  // With a seal that opens, the clear password is surplus and goes. A seal that doesn't open is
  // replaced from the clear text if sealing works now.
  if (!passwordPlain || reveal(storage, account.passwordEnc, 'passwordEnc')) return rest;
  const passwordEnc = seal(storage, passwordPlain);
  return passwordEnc ? { ...rest, passwordEnc } : account;
}
