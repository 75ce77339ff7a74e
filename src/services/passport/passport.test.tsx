/*
 * Renders the passport for a logged-in user and checks the application state panel through what
 * the user sees and clicks. The tests set the network and update state straight in the status
 * store, so no real connection is needed. That store outlives a single test, which is why its
 * journal and update fields are reset before the screen is drawn. Afterwards the screen, the
 * session and the bridge substitutes are cleared.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { installSubstitutes } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { useAppStatus } from '../../session/status/store';
import { PassportScreen } from './PassportScreen';

let root: Root;

beforeEach(async () => {
  await page.viewport(1180, 760);
  useAppStatus.setState({ journal: [], update: { status: 'idle' }, readyVer: null });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <PassportScreen
      displayName="mama"
      domain="household.test"
      jid="mama@household.test/desk"
      onLogout={() => {}}
      onSettings={() => {}}
    />,
  );
});

afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  useSession.getState().reset();
  installSubstitutes({});
});

const button = (name: string | RegExp) => page.getByRole('button', { name });

// The screen was given an address ending in "/desk". The exact match fails if that part is still
// shown.
it('shows the address that others can write to', async () => {
  await expect.element(page.getByText('mama@household.test', { exact: true })).toBeVisible();
});

it('says why there is no connection, and what was tried', async () => {
  // The second argument of `setNet` says whether the network is gone: the last test passes true
  // and expects "Нет сети".
  const { setNet } = useAppStatus.getState();
  setNet('online', false, null);
  await expect.element(page.getByText('Всё в порядке')).toBeVisible();
  await expect.element(button('Повторить подключение')).not.toBeInTheDocument();

  useSession.getState().setError('Сервер не отвечает');
  setNet('error', false, 'Сервер не отвечает');
  await button('Почему так').click();
  await expect.element(page.getByText(/Связь с сервером восстанавливается/)).toBeVisible();
  await button('Почему так').click();
  await expect
    .element(page.getByText(/Связь с сервером восстанавливается/))
    .not.toBeInTheDocument();
  // Opens the help a second time to show that a click elsewhere closes it, just as its own button
  // did before.
  await button('Почему так').click();
  await page.getByText('mama@household.test', { exact: true }).click();
  await expect
    .element(page.getByText(/Связь с сервером восстанавливается/))
    .not.toBeInTheDocument();
  // Two presses in a row must end up as one journal row marked "×2", not as two rows.
  await button('Повторить подключение').click();
  await button('Повторить подключение').click();
  await button('Проверить связь').click();
  const results = page.getByRole('list', { name: 'Проверка связи' });
  await expect.element(results).toHaveTextContent(/ошибка, Сервер не отвечает Проверьте интернет/);

  await button('Журнал событий').click();
  const events = page.getByRole('list', { name: 'Журнал событий' }).getByRole('listitem');
  // The figures are left open. What counts is that the check found something, since a clean one
  // would write "всё в порядке" instead.
  await expect.element(events.nth(0)).toHaveTextContent(/Проверка: плохо \d, внимание \d$/);
  await expect.element(events.nth(1)).toHaveTextContent(/Повтор подключения по нажатию ×2$/);
  await expect.element(events.nth(2)).toHaveTextContent(/Ошибка связи: Сервер не отвечает$/);

  // The connection is back, but the results of the check remain, so the title must still speak of
  // trouble.
  setNet('online', false, null);
  await expect.element(page.getByText('Не всё в порядке')).toBeVisible();
  const levels = results.getByRole('listitem').elements();
  const isTrouble = levels.map((item) => /^[✕!]/.test(item.textContent));
  // The last row with a trouble mark has to come before the first without one: for [true, true,
  // false] that is 1 < 2. At least one fine row is needed, as `indexOf` would otherwise give −1.
  expect(isTrouble.lastIndexOf(true)).toBeLessThan(isTrouble.indexOf(false));
});

it('lets the user hold back the restart for an update', async () => {
  // Stands in for the real installer and counts its calls, so the test can tell a restart held
  // back from one carried out.
  const updateInstall = vi.fn(async () => ({ ok: true as const }));
  installSubstitutes({ updateInstall });
  const { setNet, setUpdate, setCountdown } = useAppStatus.getState();
  setNet('online', false, null);
  setUpdate({ status: 'ready', version: '0.7.0' });
  // The countdown is set by hand, so the button can be found by the exact number in its name.
  setCountdown(4);
  await expect.element(page.getByText('Есть обновление · 0.7.0')).toBeVisible();
  // Losing the network hides the update but not the countdown, so the button that holds it back
  // must still be there.
  setNet('online', true, null);
  await expect.element(page.getByText('Нет сети')).toBeVisible();
  await button('Перезапуск через 4 · Погодите').click();
  expect(updateInstall).not.toHaveBeenCalled();
  // With the countdown cancelled and the network still gone, there is no install button either. It
  // returns with the network, and one click must install exactly once.
  await expect.element(button('Перезапустить')).not.toBeInTheDocument();

  setNet('online', false, null);
  await button('Перезапустить').click();
  expect(updateInstall).toHaveBeenCalledOnce();
});
