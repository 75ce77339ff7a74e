/*
 * Walks from the passport to the settings and then out of the account, in the drawn app with a
 * real session. The exit is tried twice: once from the passport, where it is cancelled, and once
 * from the settings, where it is confirmed.
 */
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useSession } from '../chats/store';
import { useSettings } from '../platform/settings';
import { householdAccounts } from '../session/testing';
import { logIn } from './testing/client';
import { drawApp } from './testing/screen';

it('leads to the settings and, after a question, out of the account', async () => {
  const root = await drawApp();
  const { mama } = await householdAccounts();
  await logIn(mama);

  const button = (name: string | RegExp) => page.getByRole('button', { name });
  const passport = page.getByRole('region', { name: 'Паспорт' });
  await button(/паспорт$/).click({ timeout: 20_000 });
  await expect.element(passport.getByText('Сеть: на связи')).toBeVisible();
  await button('Параметры').click();
  await expect.element(page.getByRole('dialog', { name: 'Параметры' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  // Escape may close the settings only; the passport behind them has to stay.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.element(passport).toBeVisible();

  // A locator searches anew at each use, so this one serves both times the question appears.
  const question = page.getByRole('dialog', { name: 'Выйти из аккаунта?' });
  await button('Выйти').click();
  await question.getByRole('button', { name: 'Отмена' }).click();
  expect(useSession.getState().conn).toBe('online');

  // Chosen beforehand, so that the settings open where their own exit button is.
  useSettings.getState().setSection('account');
  await button('Параметры').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await question.getByRole('button', { name: 'Выйти' }).click();
  await expect.element(page.getByLabelText('Пароль')).toBeVisible();
  // The settings must not stay open behind the login form.
  await expect.poll(() => useSettings.getState().open).toBe(false);
  root.unmount();
});
