import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { installSubstitutes } from '../../bridge/bridge';
import { startPhone } from '../../bridge/testing/phone';
import { BRIDGE_GLOBAL, type PlatformBridge } from '../../common/bridge';
import { startApkUpdater } from '../../platform/apk/updater';
import { defaultLook, followLook, presetPalette } from '../../platform/look';
import { useSettings } from '../../platform/settings';
import { useAppStatus } from '../../session/status/store';
import { watchHostUpdates } from '../../session/status/updates';
import { SettingsDialog } from './SettingsDialog';

let root: Root;
let unfollowLook: () => void;

beforeEach(async () => {
  await page.viewport(1180, 760);
  useSettings.getState().patch({ look: defaultLook(), motion: 'off', closeToTray: true });
  unfollowLook = followLook(document.documentElement);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<SettingsDialog />);
});

afterEach(() => {
  unfollowLook();
  root.unmount();
  useSettings.getState().setOpen(false);
  document.body.replaceChildren();
  setHost(undefined);
});

function setHost(host: Partial<PlatformBridge> | undefined): void {
  Object.assign(globalThis, { [BRIDGE_GLOBAL]: host });
  installSubstitutes({});
}

function open(section: string): void {
  useSettings.getState().setSection(section);
  useSettings.getState().setOpen(true);
}

const button = (name: string | RegExp) => page.getByRole('button', { name });

it('keeps the edits of every theme, and resets only the chosen one', async () => {
  open('look');
  await page.getByLabelText('Фон').fill('#20304A');
  await button('Шрифт: Код').click();
  await button('Магия').click();
  await page.getByLabelText(/^Свечение/).fill('12');
  await page.getByText('Лёгкие').click();
  expect(document.documentElement.dataset).toMatchObject({ look: 'magic', motion: 'light' });
  await button('Сбросить эту тему').click();

  const { look } = useSettings.getState();
  const gold = { ...presetPalette('gold'), background: '#20304a', font: 'kod' };
  expect(look.palettes).toEqual({ ...defaultLook().palettes, gold });
  await button('Золотой космос').click();
  await expect.element(page.getByText('#20304A')).toBeVisible();
});

it('tells the running host that the window may close for good', async () => {
  const setCloseToTray = vi.fn(async (on: boolean) => ({ ok: true as const, closeToTray: on }));
  setHost({ platform: 'win32', setCloseToTray });
  open('general');
  const toTray = page.getByRole('switch', { name: 'Закрытие окна сворачивает в трей' });
  await page.getByText('Закрытие окна сворачивает в трей').click();
  await expect.element(toTray).not.toBeChecked();
  expect(setCloseToTray).toHaveBeenCalledExactlyOnceWith(false);
  expect(useSettings.getState().closeToTray).toBe(false);
});

it('says that Windows itself refuses the start at login, and asks it again', async () => {
  const setOpenAtLogin = vi.fn(async (on: boolean) => ({ ok: true as const, openAtLogin: on }));
  setHost({
    platform: 'win32',
    setOpenAtLogin,
    getOpenAtLogin: async () => ({ openAtLogin: false }),
  });
  useSettings.setState({ openAtLogin: true });
  open('general');
  const atLogin = page.getByRole('switch', { name: 'Запускать с Windows' });
  await expect.element(atLogin).not.toBeChecked();
  await page.getByText(/^Выключено в самой Windows/).click();
  await expect.element(atLogin).toBeChecked();
  expect(setOpenAtLogin).toHaveBeenCalledExactlyOnceWith(true);
});

it.each([
  ['account', 'profileOpenFolder'],
  ['logs', 'logOpenFolder'],
])('says that the system opens no folder, in the section "%s"', async (section, member) => {
  const refuse = () => Promise.reject(new Error('No application opens this folder'));
  setHost({ platform: 'win32', [member]: refuse });
  open(section);
  await button('Открыть').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Система не открыла папку');
});

it('shows in a narrow window which section a button has led to', async () => {
  await page.viewport(390, 844);
  open('device');
  await page.getByRole('region').getByRole('button', { name: 'Шифрование' }).click();
  await expect.element(page.getByRole('navigation').getByText('Шифрование')).toBeInViewport();
});

it.each(['mouse', 'keyboard'])(
  'opens a microphone for its name only when the %s opens the list',
  async (by) => {
    const { mediaDevices } = navigator;
    useSettings.getState().resetMediaToSystemDefault();
    const capture = vi.spyOn(mediaDevices, 'getUserMedia').mockClear();
    const list = mediaDevices.enumerateDevices.bind(mediaDevices);
    const nameless = { kind: 'audioinput', deviceId: '', label: '' } as MediaDeviceInfo;
    const enumerate = vi
      .spyOn(mediaDevices, 'enumerateDevices')
      .mockImplementation(async () => (capture.mock.calls.length > 0 ? list() : [nameless]));
    open('audio');
    const microphone = page.getByRole('combobox', { name: 'Микрофон' });
    await expect.element(microphone).toHaveValue('default');
    expect(capture).not.toHaveBeenCalled();
    if (by === 'mouse') await microphone.click();
    else {
      (microphone.element() as HTMLElement).focus();
      await userEvent.keyboard(' ');
    }
    await expect.element(microphone).toHaveTextContent('Fake Audio Input 2');
    await userEvent.selectOptions(microphone, 'Fake Audio Input 2');
    const chosen = (await list()).find(({ label }) => label === 'Fake Audio Input 2');
    expect(useSettings.getState().audioInputId).toBe(chosen?.deviceId);
    const stream: MediaStream = await capture.mock.results[0]?.value;
    expect(stream.active).toBe(false);
    await button('Сбросить').click();
    await expect.element(microphone).toHaveValue('default');
    enumerate.mockRestore();
  },
);

it('can be used without a mouse', async () => {
  open('chats');
  await expect.element(button('Чаты')).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(page.getByRole('region', { name: 'Уведомления' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

it('takes the token of the user’s own bot, on phones too', async () => {
  await page.viewport(390, 844);
  open('general');
  await page.getByLabelText(/^Токен бота/).fill(' 123456789:AbC ');
  expect(useSettings.getState().telegramBotToken).toBe('123456789:AbC');
  useSettings.getState().patch({ telegramBotToken: '' });
});

it('offers to look for updates only where somebody publishes them', async () => {
  open('general');
  await expect.element(page.getByText('Установлено')).toBeVisible();
  await expect.element(button('Проверить обновления')).not.toBeInTheDocument();

  const error = 'В режиме разработки обновления выключены';
  setHost({ platform: 'win32', updateCheck: async () => ({ ok: false, error }) });
  useAppStatus.setState({ hasUpdater: true });
  await button('Проверить обновления').click();
  await expect.element(page.getByText(error)).toBeVisible();
  useAppStatus.setState({ hasUpdater: false });
});

it('brings a phone its new version, and says what the phone answers to that', async () => {
  await page.viewport(390, 844);
  const fileName = 'Orvanta.apk';
  const sha256 = { [fileName]: '0f'.repeat(32) };
  const manifest = { version: '0.7.0', versionCode: 7000, apk: fileName, sha256 };
  const phone = startPhone({
    App: { getInfo: () => ({ version: '0.6.13', build: '6013' }) },
    ApkInstaller: {
      httpGet: () => ({ body: JSON.stringify(manifest) }),
      download: () => ({ path: '/app.apk', bytes: 9 }),
      install() {
        throw new Error('no space');
      },
    },
  });
  const updater = startApkUpdater();
  installSubstitutes({ ...updater?.members });
  const unwatch = watchHostUpdates();
  open('device');
  await expect.element(page.getByText('0.6.13 (сборка 6013)')).toBeVisible();
  await button('Проверить обновления').click();
  await expect.element(page.getByText('Есть версия 0.7.0')).toBeVisible();
  await button('Скачать').click();
  await button('Установить').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Не удалось установить');
  unwatch();
  updater?.stop();
  phone.stop();
  useAppStatus.setState({ hasUpdater: false, update: { status: 'idle' }, readyVer: null });
});

it('takes the address of the next login along with its domain, unless it is one of its own', async () => {
  const xmppWsUrl = 'wss://household.test/xmpp-websocket';
  useSettings.getState().patch({ xmppDomain: 'household.test', xmppWsUrl });
  open('advanced');
  await page.getByLabelText('XMPP домен').fill('dacha.test');
  await expect
    .element(page.getByText('dacha.test · wss://dacha.test/xmpp-websocket'))
    .toBeVisible();
  await page.getByLabelText('WebSocket URL').fill('wss://chat.dacha.test:5443/ws');
  await page.getByLabelText('XMPP домен').fill('garden.test');
  await expect.element(page.getByText('garden.test · wss://chat.dacha.test:5443/ws')).toBeVisible();
});

it('says where to allow what the browser refuses, as soon as notifications are switched on', async () => {
  const { targetInfo } = await cdp().send('Target.getTargetInfo');
  const { browserContextId } = targetInfo;
  const permission = { name: 'notifications' };
  await cdp().send('Browser.setPermission', { permission, setting: 'denied', browserContextId });
  useSettings.getState().patch({ showNotifications: false });
  open('notifications');
  await page.getByText('Показывать уведомления').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('этой странице');
});
