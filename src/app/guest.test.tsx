import type { Root } from 'react-dom/client';
import { afterEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { setGuestMode } from '../services/guest-mode';
import { householdAccounts } from '../session/testing';
import { logIn } from './testing/client';
import { drawApp } from './testing/screen';

let root: Root;

afterEach(() => {
  root.unmount();
  setGuestMode(false);
});

const button = (name: string | RegExp) => page.getByRole('button', { name });

it('shows a guest the services and a passport, and says what an account is for', async () => {
  root = await drawApp();
  await button('Войти без аккаунта').click();
  await button(/^Zerorev Заметки/).click();
  await button('Новая').click();
  await page.getByLabelText('Текст').fill('Молоко');
  await userEvent.keyboard('{Control>}k{/Control}');
  await expect.element(page.getByRole('heading', { name: 'Сервисы' })).toBeVisible();

  await button(/паспорт$/).click();
  await expect.element(page.getByRole('heading', { name: 'Гость' })).toBeVisible();
  await expect.element(page.getByText('Сеть: нет связи')).toBeVisible();
  await expect.element(page.getByText('Всё в порядке')).toBeVisible();
  await button(/^ОРВ/).click();
  await page.getByLabelText('Вопрос ОРВ').fill('где мои заметки');
  await userEvent.keyboard('{Enter}');
  await button(/^Открыть: Zerorev/).click();
  await expect.element(page.getByLabelText('Текст')).toHaveValue('Молоко');
  await button('Чаты').click();
  await expect.element(page.getByText(/Войдите в аккаунт семьи/)).toBeVisible();

  // The next start of the application.
  root.unmount();
  root = await drawApp();
  await button(/^Zerorev Заметки/).click();
  await expect.element(page.getByLabelText('Текст')).toHaveValue('Молоко');
  await button('Чаты').click();
  await button('Войти в аккаунт').click();
  await expect.element(page.getByLabelText('Пароль')).toBeVisible();
});

it('shows the login, not the services, to whoever has logged out', async () => {
  root = await drawApp();
  await button('Войти без аккаунта').click();
  const { mama } = await householdAccounts();
  await logIn(mama);
  await button(/паспорт$/).click();
  await button('Выйти').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click();
  await expect.element(page.getByLabelText('Пароль')).toBeVisible();
});
