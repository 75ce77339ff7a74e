/*
 * Follows what the app asks of the phone from login to logout and at a second login. The fake
 * plugins write each request into one list, so that its order can be checked as well as its
 * content. The microphone's question stays open until the test answers it, which shows what has to
 * wait for it. The last tests log in and out on phones that can do none of this.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startPhone } from '../bridge/testing/phone';
import { warnOfSilentCalls } from '../calls/android/readiness';
import { storedText } from '../platform/stored-text';
import { logoutXmpp } from '../session/logout';
import { householdAccounts } from '../session/testing';
import { leave, logIn, startClient } from './testing/client';

let stopPhone = () => {};

beforeEach(startClient);
// The session is left while the phone is still there, and the toasts go last, because the next
// test starts by expecting none.
afterEach(async () => {
  await leave();
  stopPhone();
  document.querySelector('#toast-root')?.replaceChildren();
});

it('lets the phone run the app from login to logout, and asks its user one thing after another', async () => {
  const { mama } = await householdAccounts();
  const asked: string[] = [];
  let answer = () => {};
  const note = (name: string) => () => void asked.push(name);
  // Notifications are allowed but the window over the lock is not, so the warning must speak of
  // the window. The maker is what calls for the hint about autostart.
  const diagnosis = { notificationsEnabled: true, fullScreenIntent: false, manufacturer: 'Redmi' };
  stopPhone = startPhone({
    CallAudio: {
      requestCallPermissions: () =>
        new Promise((resolve) => {
          asked.push('microphone');
          // Keeps the promise open and hands its end to the test. The answer is a refusal, and the
          // app has to go on after it.
          answer = () => resolve({ microphone: false, camera: false, needsSettings: true });
        }),
      openAppSettings: note('settings'),
    },
    KeepAlive: {
      start: note('start'),
      stop: note('stop'),
      noteXmpp: ({ online }: { online: boolean }) => void asked.push(`online ${online}`),
      batteryOptimizationState: () => ({ ignoring: false }),
      requestIgnoreBatteryOptimization: note('battery'),
      callDiagnostics: () => diagnosis,
    },
  }).stop;
  const toast = () => document.querySelector('#toast-root')?.textContent ?? '';

  await logIn(mama);
  await vi.waitFor(() => expect(asked).toContain('microphone'));
  // No warning may appear while the first question is still open.
  expect(toast()).toBe('');
  answer();
  await vi.waitFor(() =>
    expect(toast()).toBe(
      'Звонки работать не будут: окно звонка поверх замка запрещено. На вашем телефоне нужен ещё «Автозапуск». Параметры – Телефон – Звонки.',
    ),
  );
  expect(asked).toEqual(['online true', 'start', 'microphone', 'battery']);
  // The note that the battery question was asked outlives the logout, so it is not put again.
  expect(storedText.read('oc_asked_battery')).toBe('1');

  await logoutXmpp();
  // The first login left four entries and the logout adds two, so the second login is read from
  // index 6. Neither the microphone nor the battery may turn up there.
  await vi.waitFor(() => expect(asked.slice(4)).toEqual(['online false', 'stop']));
  // Takes the first warning away, so that the last check sees only a new one.
  document.querySelector('#toast-root')?.replaceChildren();
  await logIn(mama);
  await vi.waitFor(() => expect(asked.slice(6)).toEqual(['online true', 'start']));
  // Nor is the same warning repeated with every connection.
  await warnOfSilentCalls();
  expect(toast()).toBe('');
});

// Plugins without methods and no plugins at all must come to the same: login and logout go
// through, and no toast troubles the user.
it.each([
  ['refuses', { CallAudio: {}, KeepAlive: {} }],
  ['has none of it', {}],
])('logs in on a phone that %s', async (_, plugins) => {
  const { papa } = await householdAccounts();
  stopPhone = startPhone(plugins).stop;
  await logIn(papa);
  await logoutXmpp();
  expect(document.querySelector('#toast-root')?.textContent ?? '').toBe('');
});
