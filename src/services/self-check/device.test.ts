/*
 * Checks in a real browser, at a phone's and a computer's width, who is told to put the app on the
 * home screen.
 */
import { afterEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { BuildConfig } from '../../platform/build';
import { checkNotifications } from './device';

// BuildConfig is one object for all the tests here, so what a test puts into it is emptied
// afterwards.
afterEach(() => Object.assign(BuildConfig, { pushGateway: '', webPushKey: '' }));

it.each([
  [390, true],
  [1180, false],
])('asks for an icon on the home screen only of a phone: %i px', async (width, isPhone) => {
  await page.viewport(width, 760);
  Object.assign(BuildConfig, { pushGateway: 'push@household.test/gateway', webPushKey: 'key' });
  const { detail, advice = '' } = await checkNotifications();
  expect(detail.includes('домашнем экране')).toBe(isPhone);
  expect(advice.includes('Параметры → Телефон')).toBe(isPhone);
});
