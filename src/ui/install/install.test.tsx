import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { BuildConfig } from '../../platform/build';
import { InstallPlace } from './InstallPlace';

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_0 like Mac OS X) Version/18.0 Safari/604.1';
const ANDROID = 'Mozilla/5.0 (Linux; Android 15) Chrome/140.0 Mobile Safari/537.36';
const DAY_MS = 86_400_000;

let root: Root;

beforeEach(() => {
  localStorage.clear();
  BuildConfig.pushGateway = 'push@household.test/gateway';
  BuildConfig.webPushKey = 'key';
});

afterEach(() => {
  root.unmount();
  Object.assign(BuildConfig, { pushGateway: '', webPushKey: '' });
  vi.restoreAllMocks();
});

interface Phone {
  agent?: string;
  standalone?: boolean;
  permission?: NotificationPermission;
}

function draw({ agent = IPHONE, standalone = false, permission = 'default' }: Phone = {}) {
  vi.spyOn(Navigator.prototype, 'userAgent', 'get').mockReturnValue(agent);
  vi.spyOn(Notification, 'permission', 'get').mockReturnValue(permission);
  Object.defineProperty(navigator, 'standalone', { value: standalone, configurable: true });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<InstallPlace />);
}

const banner = () => page.getByRole('complementary');
const button = (name: string) => page.getByRole('button', { name });
/** The banner is fetched first, so its absence can only be waited for. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 500));

it.each<[Phone, string]>([
  [{}, 'Для iPhone: ярлык на экран «Домой»'],
  [{ agent: `${IPHONE} Instagram` }, 'Откройте страницу в Safari.'],
  [{ standalone: true }, 'Разрешите уведомления'],
  [{ standalone: true, permission: 'denied' }, 'Настройки телефона → Orvanta'],
  [{ agent: ANDROID, standalone: true, permission: 'denied' }, 'в настройках браузера.'],
])('asks for what is still missing: %o', async (phone, text) => {
  draw(phone);
  await expect.element(banner()).toHaveTextContent(text);
});

it('says nothing where nothing is missing, and in other builds', async () => {
  for (const phone of [{ agent: ANDROID }, { standalone: true, permission: 'granted' } as const]) {
    draw(phone);
    await settle();
    expect(banner().query()).toBeNull();
    root.unmount();
  }
  // It has run from its icon once.
  draw();
  await settle();
  expect(banner().query()).toBeNull();
  root.unmount();
  localStorage.clear();
  BuildConfig.webPushKey = '';
  draw();
  await settle();
  expect(banner().query()).toBeNull();
});

it('leads through the steps, and back', async () => {
  draw();
  await button('Показать, куда нажимать').click();
  const dialog = page.getByRole('dialog', { name: 'Как поставить на телефон' });
  await button('Дальше').click();
  await expect.element(dialog).toHaveTextContent('Шаг 2 из 4');
  await button('Назад').click();
  await button('Закрыть').last().click();
  await button('Показать, куда нажимать').click();
  for (let step = 1; step < 4; step += 1) await button('Дальше').click();
  await button('Готово, ярлык есть').click();
  await expect.element(banner()).not.toBeInTheDocument();
  expect(localStorage.getItem('oc_ios_home_done')).toBe('1');
});

it.each([
  [{}, 2],
  [{ agent: ANDROID, standalone: true }, 7],
])('comes back some days after "Позже": %o', async (phone, days) => {
  draw(phone);
  await button('Позже').click();
  await expect.element(banner()).not.toBeInTheDocument();
  root.unmount();
  const hiddenUntil = Number(localStorage.getItem('oc_install_hidden_until'));
  expect(Math.round((hiddenUntil - Date.now()) / DAY_MS)).toBe(days);
  localStorage.setItem('oc_install_hidden_until', String(Date.now() - 1));
  draw(phone);
  await expect.element(banner()).toBeVisible();
});
