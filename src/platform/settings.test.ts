/*
 * Plays the settings store through crashes, failed writes, a second tab and outdated values,
 * against a desktop host that exists only in memory. `makeHost` keeps the profile, `start` opens a
 * page over it and `crash` drops pending timers, so a restart is another `start(host.profile)`.
 * Pages of one test share localStorage, which is cleared before the next test. The delayed profile
 * write waits on faked timers until a test advances them or calls `flush`.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import type { SettingsRecord } from '../common/bridge';
import { recordsCopied } from './record-copies';
import { restoreRecords } from './restore-records';
import { createSettingsStore } from './settings';
import { SETTINGS } from './settings-table';

/** A desktop host whose profile lives on while pages come and go. */
function makeHost(profile: SettingsRecord = {}) {
  const host = {
    platform: 'win32',
    profile,
    profileLoad: async () => ({ settings: host.profile }),
    profileSaveSettings: vi.fn(async (settings: SettingsRecord) => {
      // Settings missing from a write keep their value. The clone keeps the profile from sharing
      // objects with the store, so later changes to those can't leak in.
      host.profile = { ...host.profile, ...structuredClone(settings) };
      return { path: '', updatedAt: '' };
    }),
    setOpenAtLogin: vi.fn(async (on: boolean) => ({ ok: true, openAtLogin: on })),
    radarGetStatus: vi.fn(),
    radarProbe: vi.fn(),
    radarSetEnabled: vi.fn(async (enabled: boolean) => ({ ok: true, enabled })),
    radarSetAccount: vi.fn(),
  };
  setHost(host);
  return host;
}

function setHost(host?: object): void {
  Object.assign(globalThis, { ruredazidar: host });
  installSubstitutes({});
}

/** A new page, up to where the login screen has taken the profile's settings. */
async function start(profile: SettingsRecord = {}) {
  const store = createSettingsStore();
  // An empty profile isn't applied at all, so `start()` is a page that knows client storage but
  // hasn't been given the profile.
  if (Object.keys(profile).length > 0) store.getState().applyFromDisk(profile);
  return { store, patch: store.getState().patch };
}

/** Ends all pages as a crash does: what they still wanted to do later never happens. */
function crash(): void {
  // Reaches faked timers only, so `afterEach` calls it before the real ones return; promises
  // already under way still finish.
  vi.clearAllTimers();
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  setHost();
  localStorage.clear();
});

afterEach(() => {
  crash();
  vi.useRealTimers();
});

describe('the settings', () => {
  it('survive a crash right after the change, and the next start after that', async () => {
    const host = makeHost();
    const first = await start();
    first.patch({ openAtLogin: false, motion: 'light' });
    await first.store.flush();

    // Client storage as the first page's flush left it, put back further down to undo what the
    // second page wrote there.
    const reachedTheDisk = { ...localStorage };
    const second = await start(host.profile);
    const choices = { closeToTray: false, startMinimized: false, motion: 'off' } as const;
    second.patch({ closeToTray: false });
    second.patch({ startMinimized: false });
    second.patch({ motion: 'off' });
    await recordsCopied();
    crash();
    // The browser writes key-value storage to the disk only seconds later.
    localStorage.clear();
    Object.assign(localStorage, reachedTheDisk);
    // `closeToTray: true` is the default from the first flush and `light` the first page's choice,
    // so the profile has nothing of the second page. The snapshot hasn't either; those choices can
    // come back only through `restoreRecords`.
    expect(host.profile).toMatchObject({ closeToTray: true, motion: 'light' });

    await restoreRecords();
    for (const _start of ['first', 'second']) {
      const { store } = await start(host.profile);
      expect(store.getState()).toMatchObject({ ...choices, openAtLogin: false });
      await store.flush();
      expect(host.profile).toMatchObject({ ...choices, openAtLogin: false });
    }
    // Counted over all four pages: the change reaches the host once, and restarts with the same
    // value don't repeat it.
    expect(host.setOpenAtLogin.mock.calls).toEqual([[false]]);
  });

  it('reach the profile together, 300 ms after the last change', async () => {
    const host = makeHost();
    const { patch, store } = await start();
    patch({ msgVolume: 10 });
    patch({ msgVolume: 20 });
    patch({ callVolume: 30 });
    // No time passes between the patches, so 299 ms is one short of the delay after the last of
    // them.
    vi.advanceTimersByTime(299);
    expect(host.profileSaveSettings).not.toHaveBeenCalled();
    vi.advanceTimersByTime(1);
    await store.flush();
    expect(host.profileSaveSettings).toHaveBeenCalledOnce();
    expect(host.profile).toMatchObject({ msgVolume: 20, callVolume: 30 });
    // The profile was empty before, so the one write carried every setting and not just the two
    // changed.
    expect(Object.keys(host.profile).sort()).toEqual(Object.keys(SETTINGS).sort());

    store.getState().setOpen(true);
    await store.flush();
    expect(host.profileSaveSettings).toHaveBeenCalledOnce();
  });

  it('are written again after a failed write, and not replaced by the older profile', async () => {
    const host = makeHost({ nickColor: '#000000', telegramBotToken: '1:a' });
    const before = await start(host.profile);
    host.profileSaveSettings.mockRejectedValueOnce(new Error('disk full'));
    before.patch({ nickColor: '#ffffff', radarEnabled: false });
    await before.store.flush();
    expect(host.profile.nickColor).toBe('#000000');
    crash();

    host.radarSetEnabled.mockClear();
    const { store } = await start(host.profile);
    expect(host.radarSetEnabled).toHaveBeenCalledExactlyOnceWith(false);
    // Decided setting by setting: the colour comes from client storage, the token from the
    // profile.
    expect(store.getState()).toMatchObject({ nickColor: '#ffffff', telegramBotToken: '1:a' });
    await store.flush();
    expect(host.profile).toMatchObject({ nickColor: '#ffffff', telegramBotToken: '1:a' });
  });

  it('pass on what the host and the radar must know at once', async () => {
    const host = makeHost();
    const { patch } = await start();
    patch({ radarEnabled: true, openAtLogin: false });
    patch({ motion: 'off' });
    expect(host.radarSetEnabled.mock.calls).toEqual([[true]]);
    expect(host.setOpenAtLogin.mock.calls).toEqual([[false]]);
  });
});

it('that are new to this client never replace what only the profile has', async () => {
  // 60 is also the old default of `msgVolume`; `volumesPicked` marks it as chosen and keeps it
  // from becoming 85.
  const onlyThere = { telegramBotToken: '1:a', msgVolume: 60, volumesPicked: ['msgVolume'] };
  const host = makeHost({ ...onlyThere, closeToTray: false });
  const { patch, store } = await start();
  const { profileLoad } = host;
  // While the profile can't be read nothing may be written: this page has defaults where the
  // profile has a token, and a full write would wipe it.
  host.profileLoad = () => Promise.reject(new Error('no answer'));
  patch({ motion: 'off' });
  await store.flush();
  expect(host.profileSaveSettings).not.toHaveBeenCalled();
  host.profileLoad = profileLoad;
  await store.flush();
  expect(host.profile).toMatchObject(onlyThere);
  expect(host.profile.motion).toBe('off');
});

it('of two tabs stay together when both change some in the same moment', async () => {
  const { store, patch } = await start();
  patch({ omemoDeviceTrust: { a: 'blind' }, motion: 'full' });
  // A frame of the same origin shares localStorage, and storage events go only to documents other
  // than the writer, so a write through its window reaches this page as one from another tab.
  const otherTab = document.body.appendChild(document.createElement('iframe'));
  const key = 'ruredazidar-settings';
  // Taken before the next patch, so `theirs` still says `motion: 'full'` and overwrites this
  // page's entry as a whole. The store then has to put `off` and `untrusted` back while taking
  // over `b` and the colour.
  const theirs = JSON.parse(localStorage.getItem(key) ?? '');
  Object.assign(theirs.state, {
    nickColor: '#123456',
    omemoDeviceTrust: { a: 'blind', b: 'blind' },
  });

  patch({ omemoDeviceTrust: { a: 'untrusted' }, motion: 'off' });
  otherTab.contentWindow?.localStorage.setItem(key, JSON.stringify(theirs));
  const both = {
    nickColor: '#123456',
    motion: 'off',
    omemoDeviceTrust: { a: 'untrusted', b: 'blind' },
  };
  await expect.poll(() => store.getState()).toMatchObject(both);
  expect(JSON.parse(localStorage.getItem(key) ?? '').state).toMatchObject(both);
  otherTab.remove();
});

describe('a stored value', () => {
  // Pairs of a profile record and what the store makes of it: 60 and 70 are old defaults and give
  // way to 85 and 100, 150 is cut to 100, 42.6 rounds to 43, and the text '60' isn't a number, so
  // the default stays. `closeToTray` stays true because its rule counts only this client's value.
  // Settings not named in the second record go unchecked.
  const cases: [SettingsRecord, SettingsRecord][] = [
    [
      { msgVolume: 60, ringVolume: 70 },
      { msgVolume: 85, ringVolume: 100 },
    ],
    [
      { msgVolume: 150, ringVolume: -5, callVolume: 42.6 },
      { msgVolume: 100, ringVolume: 0, callVolume: 43 },
    ],
    [
      { msgVolume: '60', motion: 7, look: null, cabinPtt: 1 },
      { msgVolume: 85, motion: 'full', cabinPtt: false },
    ],
    [
      { messageSoundId: 'msg-sonar', callSoundId: '' },
      { messageSoundId: 'msg-orvanta-beep', callSoundId: 'call-telemetry' },
    ],
    [{ messageSoundId: 'msg-sonar', soundsPicked: true }, { messageSoundId: 'msg-sonar' }],
    [
      { linkDeny: [1, 'mama@household.test'], appLook: 'old' },
      { linkDeny: ['mama@household.test'], appLook: 'space' },
    ],
    [
      { passportRelayUrl: ' https://relay.test ', telegramBotToken: '7000000001:x' },
      { passportRelayUrl: 'https://relay.test', telegramBotToken: '' },
    ],
    [
      { noiseSuppression: 'odd', closeToTray: false },
      { noiseSuppression: 'normal', closeToTray: true },
    ],
    [
      { orv: { volume: 400, voice: 'x', humor: 'dark' } },
      { orv: { enabled: true, volume: 100, voice: 'soft', humor: 'dark' } },
    ],
    [
      { cabinPeople: { a: { volume: 5 }, b: { volume: 1, muted: false }, c: 3 } },
      { cabinPeople: { a: { volume: 3, muted: false } } },
    ],
  ];

  it.each(cases)('%j is taken as %j', async (stored, taken) => {
    expect((await start(stored)).store.getState()).toMatchObject(taken);
  });

  it('that the user has chosen is never taken for an old default', async () => {
    const host = makeHost();
    const { patch, store } = await start();
    // The chosen 60 equals an old default, so only the note in `volumesPicked` tells them apart;
    // 70 for the ring volume has no such note and becomes 100.
    patch({ msgVolume: 60 });
    await store.flush();
    const next = await start({ ...host.profile, ringVolume: 70 });
    expect(next.store.getState()).toMatchObject({ msgVolume: 60, ringVolume: 100 });
  });

  it('that was the default of an older version gives way to today’s, wherever it lies', async () => {
    const old = { msgVolume: 60, ringVolume: 70, messageSoundId: 'msg-sonar' };
    localStorage.setItem('ruredazidar-settings', JSON.stringify({ state: old }));
    const today = { msgVolume: 85, ringVolume: 100, messageSoundId: 'msg-orvanta-beep' };
    expect((await start(old)).store.getState()).toMatchObject(today);
  });

  it('turns the start at login on once, for who never had a say in it', async () => {
    const host = makeHost({ openAtLogin: false, startMinimized: false });
    const on = { openAtLogin: true, startMinimized: true };
    expect((await start(host.profile)).store.getState()).toMatchObject(on);
    expect(host.setOpenAtLogin.mock.calls).toEqual([[true]]);
    // localStorage outlives the first page, so the start at login already counts as decided and
    // the profile's values stand.
    expect((await start(host.profile)).store.getState()).toMatchObject(host.profile);
  });
});

it('keeps secrets out of client storage wherever a host can seal them', async () => {
  const token = '12345678:secret';
  const host = makeHost();
  const desktop = await start({ motion: 'off' });
  // No timer is advanced before the check, so a secret must skip the 300 ms that other settings
  // wait.
  desktop.patch({ telegramBotToken: token });
  // At once, because nothing else holds it.
  expect(host.profileSaveSettings).toHaveBeenCalledOnce();
  await desktop.store.flush();
  expect(JSON.stringify(localStorage)).not.toContain(token);
  expect((await start(host.profile)).store.getState().telegramBotToken).toBe(token);

  setHost();
  (await start()).patch({ telegramBotToken: token });
  // Neither page gets a profile, so without a host client storage has to carry the token from one
  // to the next.
  expect((await start()).store.getState().telegramBotToken).toBe(token);
});
