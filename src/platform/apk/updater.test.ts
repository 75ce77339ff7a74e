/*
 * Drives the updater through a simulated phone, with its clock, network type and installer plugin
 * under the test's control. Each test builds its phone with makeUpdater, calls the members that
 * the page would call or sends browser events, and then compares the recorded states and the
 * plugin's calls. Time moves only when a test advances it, so hours of waiting cost nothing.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../../bridge/testing/phone';
import type { UpdateState } from '../../common/bridge';
import { startApkUpdater } from './updater';

const HOUR_MS = 60 * 60_000;
const FOLDER = 'https://updates.household.test/android/';
/**
 * 64 hexadecimal digits, the length that choosePackage demands. The manifest below carries them in
 * capitals, so the download test also proves that they are lowered.
 */
const DIGEST = 'a1'.repeat(32);
const NEWER = {
  version: '0.7.0',
  versionCode: 7000,
  notes: 'Стало лучше',
  apk: 'Orvanta 0.7.0.apk',
  sha256: { 'Orvanta 0.7.0.apk': DIGEST.toUpperCase() },
};

/**
 * Replaced by each makeUpdater call; a test that makes no updater runs an empty or already used
 * one.
 */
let finish = () => {};

// With the clock and Math.random both fixed, delays come out the same in every run, and exact
// times can be expected.
beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(Math, 'random').mockReturnValue(0.5);
});
afterEach(() => {
  finish();
  vi.useRealTimers();
  vi.restoreAllMocks();
  // Removes the property that makeUpdater defined on navigator itself, which works only because it
  // was made configurable.
  Reflect.deleteProperty(navigator, 'connection');
});

/** A phone with version code 6013 in this network, and the publisher's manifest. */
function makeUpdater(manifest: unknown = NEWER, type?: 'wifi' | 'cellular') {
  // Without a type the connection is undefined, as in a browser that doesn't tell its network.
  const connection = type && Object.assign(new EventTarget(), { type: type as string });
  Object.defineProperty(navigator, 'connection', { value: connection, configurable: true });
  const installer = {
    httpGet: vi.fn((_: { url: string }) => ({ body: JSON.stringify(manifest) })),
    download: vi.fn((_: { url: string; sha256: string }) => ({ path: '/app.apk', bytes: 9 })),
    install: vi.fn((_: { path: string; mayAsk: boolean }) => ({})),
  };
  const phone = startPhone({
    ApkInstaller: installer,
    App: { getInfo: () => ({ build: '6013' }) },
  });
  const updater = startApkUpdater();
  if (!updater) throw new Error('the phone has no updater');
  const states: UpdateState[] = [];
  updater.members.onUpdateState?.((state) => states.push(state));
  finish = () => {
    updater.stop();
    phone.stop();
  };
  const comeBack = () => document.dispatchEvent(new Event('visibilitychange'));
  // The type is changed before the event, so a listener that reads it finds Wi-Fi already. Without
  // a connection this does nothing.
  const enterWifi = () => {
    Object.assign(connection ?? {}, { type: 'wifi' });
    connection?.dispatchEvent(new Event('change'));
  };
  return { ...updater.members, installer, phone, states, comeBack, enterWifi };
}

it('finds a package by itself, fetches it when asked to, and installs it', async () => {
  const { installer, phone, states, updateDownload, updateInstall } = makeUpdater();
  expect(await updateInstall?.()).toEqual({ ok: false, error: 'APK ещё не скачан' });
  // The address checked next holds the present time, so the request must have left exactly at the
  // end of these 12 seconds.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(installer.httpGet.mock.lastCall?.[0].url).toBe(`${FOLDER}latest.json?t=${Date.now()}`);
  const { version, notes } = NEWER;
  expect(states).toEqual([
    { status: 'idle' },
    { status: 'checking' },
    { status: 'available', version, notes },
  ]);
  expect(installer.download).not.toHaveBeenCalled();

  // Progress is sent while the download still runs: 204800 bytes in 2 seconds are 102400 a second,
  // shown as a speed of 100.
  installer.download.mockImplementation(() => {
    vi.advanceTimersByTime(2000);
    phone.emit('ApkInstaller', 'downloadProgress', { received: 204_800, percent: 40 });
    return { path: '/app.apk', bytes: 512_000 };
  });
  expect(await updateDownload?.()).toEqual({ ok: true });
  expect(installer.download.mock.calls).toEqual([
    [{ url: `${FOLDER}Orvanta%200.7.0.apk`, sha256: DIGEST }],
  ]);
  expect(states.slice(-2)).toEqual([
    { status: 'downloading', version, percent: 40, speed: 100 },
    { status: 'ready', version },
  ]);
  // A late event, after the download has ended, must not turn "ready" back into "downloading".
  phone.emit('ApkInstaller', 'downloadProgress', { received: 512_000, percent: 100 });
  expect(states.at(-1)).toEqual({ status: 'ready', version });
  expect(await updateInstall?.()).toEqual({ ok: true });
  expect(installer.install.mock.calls).toEqual([[{ path: '/app.apk', mayAsk: true }]]);
});

it('goes on installing when the user comes back from allowing it, and opens no settings then', async () => {
  const { installer, states, updateDownload, updateInstall, comeBack } = makeUpdater();
  await updateDownload?.();
  installer.install.mockImplementation(() => {
    throw new Error('need_install_permission');
  });
  await updateInstall?.();
  expect(states.at(-1)).toMatchObject({
    status: 'error',
    message: expect.stringContaining('Android просит разрешить установку'),
  });
  // The first return still meets the refusal, the second succeeds, and the third finds nothing
  // left to do. That makes three calls in all, and only the one the user asked for may open the
  // settings.
  comeBack();
  await vi.advanceTimersByTimeAsync(0);
  installer.install.mockImplementation(() => ({}));
  comeBack();
  await vi.advanceTimersByTimeAsync(0);
  comeBack();
  await vi.advanceTimersByTimeAsync(0);
  expect(installer.install.mock.calls.map(([{ mayAsk }]) => mayAsk)).toEqual([true, false, false]);
});

// Each row pairs the expected message with a manifest. The greeting of a hotel network is turned
// into a JSON string by the mock, so it parses and is refused for not being a record. The code
// '7000' fails because it is text, and a digest listed under another file's name doesn't count.
it.each([
  ['Установлена последняя версия', { ...NEWER, versionCode: 6013 }],
  ['Сервер обновлений недоступен: манифест без версии', { ...NEWER, versionCode: '7000' }],
  ['Сервер обновлений недоступен: манифест не читается', 'Войдите в сеть гостиницы'],
  ['В манифесте нет APK', { ...NEWER, apk: undefined }],
  ['В манифесте нет APK', { ...NEWER, apk: '../evil.apk', sha256: { '../evil.apk': DIGEST } }],
  ['В манифесте нет APK', { ...NEWER, apk: '..', sha256: { '..': DIGEST } }],
  ['У обновления нет контрольной суммы', { ...NEWER, sha256: undefined }],
  ['У обновления нет контрольной суммы', { ...NEWER, sha256: { other: DIGEST } }],
])('downloads nothing: %s', async (error, manifest) => {
  const { installer, updateDownload } = makeUpdater(manifest, 'wifi');
  expect(await updateDownload?.()).toEqual({ ok: false, error });
  // Even on Wi-Fi, an hour of automatic work must not start a download.
  await vi.advanceTimersByTimeAsync(HOUR_MS);
  expect(installer.download).not.toHaveBeenCalled();
});

it('takes the package for this processor where there is no other', async () => {
  const apkArm64 = 'arm64.apk';
  // With apk and apkUniversal absent, the filtered list of names begins with apkArm64.
  const { installer, updateDownload } = makeUpdater({
    ...{ version: '0.7.0', versionCode: 7000 },
    ...{ apkArm64, sha256: { [apkArm64]: DIGEST } },
  });
  await updateDownload?.();
  expect(installer.download.mock.lastCall?.[0].url).toBe(FOLDER + apkArm64);
});

it('waits for Wi-Fi with what has failed, and then goes on by itself', async () => {
  const { installer, states, updateDownload, enterWifi } = makeUpdater(NEWER, 'cellular');
  // Only the first download fails; later ones fall back to the mock's normal answer, so the retry
  // can succeed.
  installer.download.mockImplementationOnce(() => {
    throw new Error('нет места');
  });
  await updateDownload?.();
  expect(states.at(-1)).toEqual({
    status: 'error',
    message: 'Не удалось скачать: нет места. Докачаем сами, когда будет Wi-Fi',
  });
  // Two hours on a mobile network bring no second attempt; the change to Wi-Fi does, within 5
  // seconds.
  await vi.advanceTimersByTimeAsync(2 * HOUR_MS);
  expect(installer.download).toHaveBeenCalledOnce();
  enterWifi();
  await vi.advanceTimersByTimeAsync(5000);
  expect(states.at(-1)).toEqual({ status: 'ready', version: '0.7.0' });
});

it('doesn’t fetch again by itself what the phone has refused for good', async () => {
  const { installer, states, updateDownload } = makeUpdater(NEWER, 'wifi');
  // The text after the code checks that the refusal is recognised inside a longer message. It
  // becomes an UnusableRelease, so Wi-Fi and three hours lead to no new attempt, and the message
  // promises none.
  installer.download.mockImplementation(() => {
    throw new Error('foreign_package: another certificate');
  });
  await updateDownload?.();
  expect(states.at(-1)).toEqual({
    status: 'error',
    message: 'Обновление подписано не издателем',
  });
  await vi.advanceTimersByTimeAsync(3 * HOUR_MS);
  expect(installer.download).toHaveBeenCalledOnce();
});

it('has no updates where the shell can’t install them', () => {
  // This phone has the App plugin but no ApkInstaller, so there is nothing to build an updater on.
  const { stop } = startPhone({ App: {} });
  expect(startApkUpdater()).toBeNull();
  stop();
});
