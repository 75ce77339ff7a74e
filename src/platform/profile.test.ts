import { beforeEach, describe, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { startPhone } from '../bridge/testing/phone';
import type { InstallerPrefs } from '../common/bridge';
import { applyInstallerPrefs } from './installer-prefs';
import {
  clearSkipAutoLogin,
  loadProfile,
  saveAccount,
  setSkipAutoLogin,
  shouldAutoLogin,
  shouldSkipAutoLogin,
  tryConsumeAutoLogin,
} from './profile';
import { useSettings } from './settings';

const mama = {
  user: 'mama',
  domain: '',
  password: 'пирог',
  rememberPassword: true,
  autoLogin: true,
};

/** What the phone's store for secrets is asked. */
interface Item {
  prefixedKey: string;
  data: string;
}

/**
 * Without an argument the page has no host.
 */
function setHost(host?: object): void {
  Object.assign(globalThis, { ruredazidar: host });
  installSubstitutes({});
}

beforeEach(() => {
  vi.unstubAllGlobals();
  setHost();
  localStorage.clear();
  // The tab's copy of the account wins over the shared one, so clearing localStorage alone would
  // let it through to the next test.
  sessionStorage.clear();
});

describe('the remembered account', () => {
  it('is the host’s business on the desktop, and falls back to client storage with it', async () => {
    const profile = { path: '/profile.json', settings: { motion: 'off' }, account: mama };
    const host = {
      platform: 'win32',
      profileLoad: vi.fn(async () => profile),
      profileSaveAccount: vi.fn(async () => ({ ok: true })),
      profileClearAccount: vi.fn(async () => ({ ok: true })),
    };
    setHost(host);
    expect(await loadProfile()).toEqual(profile);
    await saveAccount(mama);
    await saveAccount(null);
    expect(host.profileSaveAccount).toHaveBeenCalledExactlyOnceWith(mama);
    expect(host.profileClearAccount).toHaveBeenCalledOnce();
    // Where a host keeps the profile, client storage must not get a second copy.
    expect(JSON.stringify(localStorage)).not.toContain('mama');

    // A failing host doesn't make loading fail: the client storage is read instead, and here it is
    // empty.
    host.profileLoad.mockRejectedValue(new Error('no answer'));
    expect(await loadProfile()).toMatchObject({ settings: {}, account: null });
  });

  it('has no password where nothing can keep one, and names the radar’s device', async () => {
    const setAccount = vi.fn();
    // This phone has no plugin for secrets, so there is no place for the password.
    const phone = startPhone({ Radar: { setAccount } });
    await saveAccount(mama);
    const { password, ...rest } = mama;
    // The loaded account does have a password member, but it is undefined, which toEqual ignores.
    expect((await loadProfile()).account).toEqual(rest);
    expect(JSON.stringify(localStorage)).not.toContain(password);
    await saveAccount({ ...mama, user: 'mama@home.test' });
    // The three calls come from the first save, the load and the second save. A user name that
    // already holds a domain is kept as it is; forgetting the account names nobody.
    const named = ['mama@household.test', 'mama@household.test', 'mama@home.test'];
    expect(setAccount.mock.calls).toEqual(named.map((account) => [{ account }]));
    await saveAccount(null);
    expect((await loadProfile()).account).toBeNull();
    phone.stop();
  });

  it('keeps the password where the phone seals it, for the last account alone', async () => {
    // Plays the phone's store, so the test can see exactly which secrets remain.
    const kept = new Map<string, string>();
    const phone = startPhone({
      SecureStorage: {
        internalGetItem: ({ prefixedKey }: Item) => ({ data: kept.get(prefixedKey) ?? null }),
        internalSetItem: ({ prefixedKey, data }: Item) => void kept.set(prefixedKey, data),
        internalRemoveItem: ({ prefixedKey }: Item) => ({ success: kept.delete(prefixedKey) }),
      },
    });
    await saveAccount(mama);
    expect((await loadProfile()).account).toEqual(mama);
    // Saving without a password leaves the kept one alone as long as it is to be remembered.
    await saveAccount({ ...mama, password: undefined, autoLogin: false });
    expect((await loadProfile()).account?.password).toBe('пирог');
    // A change of owner removes the former owner's password, so one entry remains.
    await saveAccount({ ...mama, user: 'papa', password: 'сырник' });
    expect([...kept]).toEqual([[expect.stringContaining('papa@household.test'), 'сырник']]);
    expect(JSON.stringify(localStorage)).not.toMatch(/пирог|сырник/);
    // Declining to be remembered deletes the kept password, even though the same password is
    // passed along.
    await saveAccount({ ...mama, user: 'papa', password: 'сырник', rememberPassword: false });
    expect(kept.size).toBe(0);
    phone.stop();
  });

  it('stays that of the tab when somebody else logs in beside it', async () => {
    await saveAccount(mama);
    // Changing localStorage alone imitates a login in another tab.
    localStorage.setItem('ruredazidar-account', JSON.stringify({ user: 'papa' }));
    expect((await loadProfile()).account?.user).toBe('mama');
    // Without its own copy the tab is like a new one and takes the browser's last account.
    sessionStorage.clear();
    expect((await loadProfile()).account?.user).toBe('papa');
  });

  it('is none, without a path, when the entry is damaged', async () => {
    localStorage.setItem('ruredazidar-account', '{"user":');
    // The missing path tells a damaged entry from a profile without an account.
    expect(await loadProfile()).toEqual({ settings: {}, account: null });
  });
});

it('logs in by itself once, and not after a logout', () => {
  // The enabled flag is left out here, and that counts as yes; below, each single obstacle is
  // enough to stop the login.
  const ready = { password: 'пирог', skip: false, alreadyTried: false };
  expect(shouldAutoLogin(ready)).toBe(true);
  for (const no of [{ password: '' }, { skip: true }, { alreadyTried: true }, { enabled: false }]) {
    expect(shouldAutoLogin({ ...ready, ...no })).toBe(false);
  }
  // Asking uses up the one attempt.
  expect([tryConsumeAutoLogin(), tryConsumeAutoLogin()]).toEqual([true, false]);
  setSkipAutoLogin(true);
  expect([shouldSkipAutoLogin(), tryConsumeAutoLogin()]).toEqual([true, false]);
  clearSkipAutoLogin();
  // Lifting the ban after a logout doesn't give the attempt back.
  expect([shouldSkipAutoLogin(), tryConsumeAutoLogin()]).toEqual([false, false]);
});

it('takes over what was chosen in the installer, once', async () => {
  // One item for each start: a full set of choices, a motion that doesn't exist, and nothing. The
  // cast gets the wrong value past the type checker.
  const given: (InstallerPrefs | null)[] = [
    { look: 'pastel', motion: 'light', openAtLogin: false, closeToTray: false, agreement: '1.2' },
    { motion: 'fast' as 'full' },
    null,
  ];
  const setCloseToTray = vi.fn(async () => ({ ok: true }));
  setHost({ platform: 'win32', setCloseToTray, takeInstallerPrefs: async () => given.shift() });
  // Begins with another look, so that the change to gold, which pastel stands for, can be seen.
  useSettings.setState({ look: { ...useSettings.getState().look, selected: 'magic' } });
  for (const _start of [1, 2, 3]) {
    await applyInstallerPrefs();
    const chosen = { motion: 'light', openAtLogin: false, closeToTray: false };
    // The same state is expected after each start: neither the unknown motion nor the empty answer
    // may undo the first choices.
    expect(useSettings.getState()).toMatchObject({ ...chosen, look: { selected: 'gold' } });
  }
  // The host hears of the tray setting once, not at each start.
  expect(setCloseToTray.mock.calls).toEqual([[false]]);
  expect(localStorage.getItem('orvanta.agreement')).toBe('1.2');
});
