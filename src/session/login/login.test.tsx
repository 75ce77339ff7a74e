import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { installSubstitutes } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import type { SavedAccount } from '../../common/bridge';
import { clearSkipAutoLogin } from '../../platform/profile';
import { useSettings } from '../../platform/settings';
import { disconnectXmpp } from '../connection';
import { logoutXmpp } from '../logout';
import { householdAccounts, sharedServer, type TestAccount } from '../testing';
import { LoginScreen } from './LoginScreen';

let root: Root | null = null;

afterEach(async () => {
  root?.unmount();
  await disconnectXmpp();
  useSession.getState().reset();
  clearSkipAutoLogin();
  installSubstitutes({});
  document.body.replaceChildren();
});

/** A host that keeps the account in memory, as the real one keeps it in its file. */
function makeHost(account: SavedAccount | null = null) {
  const host = { account, saved: vi.fn() };
  installSubstitutes({
    profileLoad: async () => ({
      path: 'C:\\profile.json',
      settings: {},
      account: host.account,
      updatedAt: '',
    }),
    profileSaveSettings: async () => ({ path: '', updatedAt: '' }),
    async profileSaveAccount(saved: SavedAccount | null) {
      host.saved();
      host.account = saved;
      return { ok: true as const, path: '' };
    },
    async profileClearAccount() {
      host.account = null;
      return { ok: true as const, path: '' };
    },
  });
  return host;
}

function openLogin(onGuest?: () => void) {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<LoginScreen onGuest={onGuest} />);
}

function remembered({ user, domain, password }: TestAccount): SavedAccount {
  return { user, domain, password, rememberPassword: true, autoLogin: true };
}

const PATIENCE = { timeout: 15_000 };
const connection = () => useSession.getState().conn;
const button = page.getByRole('button', { name: 'Войти', exact: true });

it('says that the password is wrong, then remembers the login that worked', async () => {
  const { mama } = await householdAccounts();
  useSettings.setState({ xmppWsUrl: mama.wsUrl, xmppDomain: mama.domain });
  const host = makeHost();
  openLogin();
  await page.getByLabelText('Логин').fill(`  ${mama.user} `);
  await expect.element(button).toBeDisabled();
  await page.getByLabelText('Пароль').fill(`${mama.password} `);
  await button.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Неверный логин или пароль');
  expect(host.saved).not.toHaveBeenCalled();

  await page.getByLabelText('Пароль').fill(mama.password);
  await button.click();
  await vi.waitFor(() => expect(host.saved).toHaveBeenCalledOnce(), PATIENCE);
  expect(connection()).toBe('online');
  expect(host.account).toEqual(remembered(mama));
});

it('remembers a login whose server is found only later', async () => {
  const { mama } = await householdAccounts();
  const link = await (await sharedServer()).openLink();
  useSettings.setState({ xmppWsUrl: link.wsUrl, xmppDomain: mama.domain });
  await link.cut();
  const host = makeHost();
  openLogin();
  await page.getByLabelText('Логин').fill(mama.user);
  await page.getByLabelText('Пароль').fill(mama.password);
  await button.click();
  const address = link.wsUrl.replace('wss:', 'https:');
  await expect.element(page.getByRole('alert')).toHaveTextContent(`Откройте ${address} в браузере`);
  // It may be the domain that is wrong, so the form stays while the application tries again.
  const tries = vi.fn();
  const stop = useSession.subscribe(({ conn, jid }) => conn === 'connecting' && tries(jid));
  await vi.waitFor(() => expect(tries).toHaveBeenCalled(), PATIENCE);
  stop();
  expect(tries).toHaveBeenCalledWith(null);
  expect(host.saved).not.toHaveBeenCalled();
  await link.restore();
  await vi.waitFor(() => expect(host.account).toEqual(remembered(mama)), PATIENCE);
});

it('asks for the domain instead of guessing one', async () => {
  makeHost();
  openLogin();
  await page.getByLabelText('Логин').fill('maria');
  await page.getByLabelText('Пароль').fill('secret');
  await page.getByLabelText('Домен сервера').fill('  ');
  await button.click();
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Укажите свой XMPP-домен сервера. Общего публичного сервера нет.');
});

it('enters by itself, and waits for the user after a logout', async () => {
  const { mama } = await householdAccounts();
  useSettings.setState({ xmppWsUrl: mama.wsUrl, xmppDomain: mama.domain });
  makeHost(remembered(mama));
  openLogin();
  await expect.element(page.getByRole('status')).toHaveTextContent('Входим…');
  await vi.waitFor(() => expect(connection()).toBe('online'), PATIENCE);
  expect(document.querySelector('form')).toBeNull();

  root?.unmount();
  await logoutXmpp();
  openLogin();
  await expect.element(page.getByLabelText('Логин')).toHaveValue(mama.user);
  await expect.element(page.getByLabelText('Пароль')).toHaveValue(mama.password);
  expect(connection()).not.toBe('online');
  expect(useSession.getState().jid).toBeNull();

  root?.unmount();
  useSettings.setState({ xmppDomain: 'dacha.test' });
  openLogin();
  await expect.element(page.getByLabelText('Домен сервера')).toHaveValue('dacha.test');
  await expect.element(page.getByLabelText('Пароль')).toHaveValue('');
});

it('shows name and password together over a small phone’s keyboard', async () => {
  await page.viewport(360, 300);
  makeHost();
  openLogin();
  const field = page.getByLabelText('Логин');
  await expect.element(field).toBeInTheDocument();
  field.element().focus();
  document.body.classList.add('kb-open');
  await expect.element(field).toBeInViewport({ ratio: 1 });
  await expect.element(page.getByLabelText('Пароль')).toBeInViewport({ ratio: 1 });
  document.body.classList.remove('kb-open');
});
