/*
 * Runs the phone settings in a real browser page against fake phone plugins and checks what the
 * user reads. Each test calls `open`, which starts the fake phone if there is one and then renders
 * the section; `press` and `sees` act on visible titles and texts. The shared `root` and
 * `stopPhone` are cleared after each test, so `open` has to be called once in every test.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { startPhone } from '../../bridge/testing/phone';
import { PhoneSection } from './PhoneSection';

let root: Root;
let stopPhone = () => {};

afterEach(() => {
  // Unmounting comes first, so effects are cleaned up while the fake plugins still stand.
  // `stopPhone` is then reset, because a test without plugins doesn't set it and would stop the
  // previous phone again.
  root.unmount();
  stopPhone();
  stopPhone = () => {};
  document.body.replaceChildren();
});

function open(plugins?: Parameters<typeof startPhone>[0]): void {
  // The plugins must be there before rendering, since the section looks for `KeepAlive` as it
  // draws.
  if (plugins) stopPhone = startPhone(plugins).stop;
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<PhoneSection />);
}

/** The button beside a title. */
const press = (title: string) =>
  page.getByText(title, { exact: true }).element().closest('div')?.querySelector('button')?.click();
const sees = (text: string | RegExp) => expect.element(page.getByText(text)).toBeVisible();

it('says what keeps calls from a phone, and leads to what helps', async () => {
  const telecom = { supported: true, enabled: false };
  const battery = { ignoring: false };
  open({
    KeepAlive: {
      telecomStatus: () => telecom,
      setTelecomEnabled({ enabled }: { enabled: boolean }) {
        // Switching on works and switching off fails, so two presses of one button cover both the
        // new status and the toast.
        if (!enabled) throw new Error('busy');
        return { ...telecom, enabled };
      },
      batteryOptimizationState: () => battery,
      requestIgnoreBatteryOptimization() {
        battery.ignoring = true;
      },
      callDiagnostics: () => ({
        notificationsEnabled: true,
        fullScreenIntent: false,
        callChannel: 'включён',
        manufacturer: 'XIAOMI Redmi',
        standbyBucket: 50,
      }),
    },
  });
  await sees('Звонок как системный');
  press('Почему не приходит звонок');
  // The `s` flag lets `.*` cross line breaks, so one pattern checks several report lines and their
  // order. Bucket 50 isn't in the table and must read as unknown.
  await sees(/поверх замка: ЗАПРЕЩЕНО.*НИ РАЗУ.*простоя: неизвестна.*«Автозапуск»/s);

  press('Звонок как системный');
  await sees('Включено');
  press('Звонок как системный');
  await sees('Не вышло переключить');

  press('Экономия батареи');
  // The battery row reads its state again 1500 ms after the request, so this wait has to outlast
  // that pause.
  await sees('Отключена для Orvanta – это правильно');
  press('Адрес для пробного пуша');
  await sees('Адреса пока нет – нажмите «Проверить»');
});

const allowed = { checkPermissions: () => ({ display: 'granted' }) };
it.each([
  ['a browser', undefined, 'только на телефоне'],
  ['a phone that refuses', { KeepAlive: {} }, /ЗАПРЕЩЕНЫ.*телефон не ответил/s],
  [
    'a phone without the service',
    { LocalNotifications: allowed },
    /разрешены.*Закрытое приложение звонка не услышит/s,
  ],
])('promises in %s no more than it knows', async (_, plugins, answer) => {
  open(plugins);
  await sees('Состояние неизвестно');
  // Expected in all three cases, the one with `KeepAlive` included. There the service part of the
  // condition holds, so the test counts on having no gateway address.
  await sees(/звонки придут, только когда вы снова откроете приложение/);
  press('Почему не приходит звонок');
  await sees(answer);
  expect(page.getByText('Звонок как системный').elements()).toEqual([]);
});
