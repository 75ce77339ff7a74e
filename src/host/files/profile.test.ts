/*
 * Saves and loads the profile through its handlers in a real temporary folder, then looks at the
 * answers and at the files themselves. A toy keyring takes the place of the system's secure
 * storage; it is one object shared by all hosts, and starting a host sets whether it is locked.
 * Starting again imitates a restart, so what a later host finds must have come from the disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createProfile } from './profile';

const mama = {
  user: ' mama ',
  domain: 'household.test',
  password: 'пирог с вишней',
  rememberPassword: true,
  autoLogin: true,
};

let folder: string;
beforeEach(() => {
  folder = join(mkdtempSync(join(tmpdir(), 'profile-')), 'RuredazIdar');
});
afterEach(() => rmSync(join(folder, '..'), { recursive: true, force: true }));

/** Seals by turning the bytes over: enough to tell a sealed text from a plain one. */
const keyring = {
  unlocked: true,
  isEncryptionAvailable: () => keyring.unlocked,
  // XOR with 0xff undoes itself: 0x41 becomes 0xbe and then 0x41 again. It works on bytes, so
  // Cyrillic passwords survive too.
  encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 0xff) as Buffer,
  decryptString(sealed: Buffer) {
    if (!keyring.unlocked) throw new Error('locked');
    return Buffer.from(sealed.map((byte) => byte ^ 0xff)).toString();
  },
};

/** A host that has just started. */
function start(unlocked = true) {
  // Locks or unlocks the keyring for hosts that were started before as well.
  keyring.unlocked = unlocked;
  const log = vi.fn();
  const openFolder = vi.fn(async () => '');
  return { log, ...createProfile({ folder, log, openFolder, secureStorage: keyring }) };
}

const onDisk = () => readFileSync(join(folder, 'profile.json'), 'utf8');

function writeProfile(content: unknown) {
  mkdirSync(folder, { recursive: true });
  const text = typeof content === 'string' ? content : JSON.stringify(content);
  writeFileSync(join(folder, 'profile.json'), text);
}

describe('the profile', () => {
  it('keeps settings and account apart and finds both after a restart', async () => {
    const { handlers, log } = start();
    expect(await handlers.profileLoad()).toMatchObject({ settings: {}, account: null });
    await handlers.profileSaveSettings({ look: { selected: 'gold', palettes: 1 }, motion: 'off' });
    await handlers.profileSaveAccount(mama);
    // The merge goes one level deep: the new look replaces the old one whole and palettes is gone,
    // while motion stays.
    await handlers.profileSaveSettings({ look: { selected: 'magic' } });

    const { settings, account } = await start().handlers.profileLoad();
    expect(settings).toEqual({ look: { selected: 'magic' }, motion: 'off' });
    expect(account).toEqual({ ...mama, user: 'mama' });
    expect(start().readAccount()).toEqual({ user: 'mama', domain: 'household.test' });
    expect(onDisk() + log.mock.calls.join()).not.toContain(mama.password);
  });

  it.each([
    ['nobody', null, null],
    ['a request without a user', { ...mama, user: ' ' }, null],
    [
      'an account that is not remembered',
      { ...mama, rememberPassword: false },
      { user: 'mama', domain: 'household.test', rememberPassword: false, autoLogin: false },
    ],
  ])('stores %s', async (_name, request, stored) => {
    const { handlers } = start();
    // The account stored first has a sealed password, so the second request has to remove it and
    // not merely leave it out.
    await handlers.profileSaveAccount(mama);
    await handlers.profileSaveAccount(request);
    expect((await start().handlers.profileLoad()).account).toEqual(stored);
    expect(onDisk()).not.toContain('passwordEnc');
  });

  it('forgets the password rather than store it where nothing can seal it', async () => {
    // The keyring is locked while saving and open while loading, so the empty password shows that
    // none was stored.
    await start(false).handlers.profileSaveAccount(mama);
    const { account } = await start().handlers.profileLoad();
    expect(account).toEqual({ ...mama, user: 'mama', password: '' });
  });
});

describe('secrets of older versions', () => {
  const old = {
    settings: { telegramBotToken: '12345678:token', motion: 'off' },
    account: { user: 'mama', domain: '', rememberPassword: true, passwordPlain: 'пирог' },
  };

  it('are sealed at the first load that can do it, and still readable', async () => {
    writeProfile(old);
    // Locked, the load leaves the clear text in the file; the second round seals it; the third
    // reads it back from the seal.
    for (const unlocked of [false, true, true]) {
      const { settings, account } = await start(unlocked).handlers.profileLoad();
      expect(settings).toEqual(old.settings);
      expect(account?.password).toBe('пирог');
      expect(/12345678:token|пирог|passwordPlain/.test(onDisk())).toBe(!unlocked);
    }
  });

  it('survive a start with a locked keyring, but not the wish to forget them', async () => {
    await start().handlers.profileSaveSettings({ telegramBotToken: '12345678:token' });
    expect(onDisk()).not.toContain('12345678');
    // A locked keyring hides the token from the client, so this empty text doesn't count and the
    // seal is kept.
    await start(false).handlers.profileSaveSettings({ telegramBotToken: '' });
    const { handlers } = start();
    expect((await handlers.profileLoad()).settings.telegramBotToken).toBe('12345678:token');
    // Now the token can be opened, so the same empty text removes it.
    await handlers.profileSaveSettings({ telegramBotToken: '' });
    expect((await handlers.profileLoad()).settings.telegramBotToken).toBeUndefined();
  });
});

describe('a damaged profile', () => {
  it.each([
    ['cut in half', (text: string) => text.slice(0, text.length / 2)],
    ['overwritten with zeros', (text: string) => '\0'.repeat(text.length)],
    ['holding something else', () => '[]'],
  ])('%s costs nothing but a renamed file', async (_name, damage) => {
    const before = start().handlers;
    await before.profileSaveSettings({ motion: 'off', msgVolume: 40 });
    await before.profileSaveAccount(mama);
    const broken = damage(onDisk());
    // Only profile.json is damaged; the copy from the last save stays whole.
    writeProfile(broken);

    // The first write after the damage starts from the copy, so motion is still there, and renames
    // the broken file.
    await start().handlers.profileSaveSettings({ msgVolume: 50 });
    const { settings, account } = await start().handlers.profileLoad();
    expect(settings).toEqual({ motion: 'off', msgVolume: 50 });
    expect(account?.password).toBe(mama.password);
    const aside = readdirSync(folder).filter((name) => name.includes('.aside-'));
    expect(aside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([broken]);
  });

  it('goes with the password that the user wants forgotten', async () => {
    const { handlers } = start();
    await handlers.profileSaveAccount(mama);
    // Cutting the end breaks the JSON but leaves the sealed password in the text, and the next
    // save sets that file aside with it.
    writeProfile(onDisk().slice(0, -3));
    await handlers.profileSaveSettings({ motion: 'off' });
    await handlers.profileClearAccount();
    const left = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
    expect(left.join()).not.toContain('passwordEnc');
    expect((await start().handlers.profileLoad()).settings).toEqual({ motion: 'off' });
  });

  it('is set aside even when it can only be renamed, and its settings come from the copy', async () => {
    await start().handlers.profileSaveAccount(mama);
    rmSync(join(folder, 'profile.json'));
    // A folder of that name can't be read as a file, yet it isn't missing either, so the store
    // treats it as damaged.
    mkdirSync(join(folder, 'profile.json'));
    await start().handlers.profileSaveSettings({ motion: 'off' });
    expect((await start().handlers.profileLoad()).account?.user).toBe('mama');
  });
});
