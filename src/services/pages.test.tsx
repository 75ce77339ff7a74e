/*
 * Renders whole service pages in a browser and reads them as a visitor does, through their text,
 * labels and button names. One root at a time holds the screen: show() creates it and the hook
 * after each test takes it down. Pages load and update asynchronously, so a test first polls for a
 * text that proves the new state and then checks the rest at once. Session and binding are shared
 * stores outside React, so the tests that change them feed the open page from there.
 */
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { enterAccount } from '../chats/account';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { filterSosTasks, SOS_COMPANY_TASKS, SOS_PEOPLE_TASKS } from './hub/sos-tasks';
import { VPN_LINES, VPN_PERIODS, vpnPrice } from './hub/vpn-catalogue';
import { EXAMPLE_CABINET } from './partner/cabinet';
import { PartnerHub } from './partner/PartnerHub';
import type { ServiceId } from './registry';
import { accountBinding, forgetBinding } from './relay/binding';
import { parseSnapshot } from './relay/snapshot';
import { ServiceView } from './ServiceView';

let root: Root | null = null;

// The root is unmounted before its container leaves the document, so that React still finds its
// nodes. Spies on the clipboard and on window.open are put back here too, even when a test fails
// halfway.
afterEach(() => {
  root?.unmount();
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

function show(screen: React.ReactNode) {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(screen);
}

const open = (id: ServiceId) => show(<ServiceView id={id} onBack={() => {}} />);

const BOUGHT = { title: 'Ключ игры', meta: 'активен', at: '10 сентября' };

/** All words of the page, with plain spaces. */
const readPage = () => document.body.textContent.replace(/\s+/g, ' ');

// Only the period's figures follow the choice: the last seven example days add up to 16 250 ₽,
// while balance, lifetime sum and rank stay the same.
it('shows the example for a period, and leaves what has none as it is', async () => {
  open('partner');
  await expect.poll(readPage).toContain('За 30 дн.: 55 200 ₽ · всего 186 400 ₽');
  expect(readPage()).toContain('VPNДоля с оплаты · 25 %46 050 ₽');
  expect(readPage()).toContain('SOS компаниямФикс 3 000 ₽ за оплату · скоро6 000 ₽');
  expect(readPage()).toContain('Linkпрограмма не запущена–');
  await page.getByText('7 дней').click();
  await expect.poll(readPage).toContain('За 7 дн.: 16 250 ₽ · всего 186 400 ₽');
  expect(readPage()).toContain('82 400 ₽');
  expect(readPage()).toContain('Ранг Орванта · 25 %до «Космос» – ещё 16');
});

// Starts from the example's figures and changes just origin and code, which is enough to remove
// every example mark and to bring the copy button. The last line waits until the button has its
// first name back.
it('gives a partner the own link, and calls nothing an example', async () => {
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  show(<PartnerHub cabinet={{ ...EXAMPLE_CABINET, origin: 'live', partnerCode: 'ab' }} />);
  await page.getByRole('button', { name: 'Скопировать ссылку' }).click();
  await expect.element(page.getByRole('button', { name: 'Ссылка скопирована' })).toBeVisible();
  expect(write).toHaveBeenCalledWith('https://www.household.test/r/ab');
  expect(readPage()).not.toMatch(/пример/i);
  await expect.element(page.getByRole('button', { name: 'Скопировать ссылку' })).toBeVisible();
});

// Each pair is the sum for the whole period and its share for a month. For the middle line, 2179
// over twelve months is 181.58 a month, shown as 182.
it('counts the prices of every line and period', () => {
  const prices = VPN_LINES.map(({ monthlyRub }) =>
    VPN_PERIODS.map(({ months, discount }) =>
      Object.values(vpnPrice(monthlyRub, months, discount)).join('/'),
    ),
  );
  expect(prices).toEqual([
    ['91/91', '254/85', '464/77', '732/61'],
    ['271/271', '756/252', '1382/230', '2179/182'],
    ['641/641', '1788/596', '3269/545', '5154/430'],
  ]);
});

it('names the price of the chosen period', async () => {
  open('vpn');
  await expect.poll(readPage).toContain('271 ₽ в месяц');
  await page.getByText('12 месяцев').click();
  await expect.poll(readPage).toContain('2 179 ₽ · 182 ₽ в месяц');
});

// Each row holds a service, its text before a binding, its text once bound but without a report,
// and the text of the report. The page stays open throughout, so it has to follow the store
// without being opened again.
it.each<[ServiceId, string, string, string]>([
  [
    'vpn',
    'Подписка и оплата – в боте',
    'Telegram @mama_home',
    'Из бота: VPNЛинияИстренаБот обновил: вчера',
  ],
  [
    'shop',
    'Ваши покупки и заказы – в боте @household_shop_bot.',
    'Telegram @mama_home. Бот ещё не отдал заказы в этот профиль.',
    'Ключ игрыактивен10 сентябряКлюч игрыактивен10 сентябряБот обновил: 10 сент., 09:05',
  ],
])('shows on an open page %s what a binding brings', async (id, unbound, bound, report) => {
  useSession.setState({ jid: bareJid('mama@household.test') });
  open(id);
  await expect.poll(readPage).toContain(unbound);
  accountBinding().confirm('token', { id: 7, username: 'mama_home' });
  await expect.poll(readPage).toContain(bound);
  // The shop lists the same purchase twice on purpose: equal entries must both appear. The two
  // forms of updatedAt differ as well: "вчера" is shown as it came, the ISO time as "10 сент.,
  // 09:05".
  const services = {
    vpn: { title: 'VPN', stats: [{ label: 'Линия', value: 'Истрена' }], updatedAt: 'вчера' },
    shop: {
      title: 'Магазин',
      items: [BOUGHT, BOUGHT],
      updatedAt: '2026-09-10T09:05:00',
    },
  };
  const snapshot = parseSnapshot({ services });
  if (snapshot) accountBinding().saveSnapshot(snapshot);
  await expect.poll(readPage).toContain(report);
  forgetBinding();
  await expect.poll(readPage).toContain(unbound);
  expect(readPage()).not.toContain('Из бота');
  useSession.getState().reset();
});

// A query of blanks filters nothing, letter case doesn't matter, and chip and query must both
// match: "периметра" finds a task among all services but none under "Инциденты".
it.each([
  ['Все услуги', '   ', 25],
  ['Бизнес', '', 5],
  ['Все услуги', 'ПЕРИМЕТРА домены', 1],
  ['Инциденты', 'периметра', 0],
])('finds tasks of "%s" by "%s"', (chip, query, count) => {
  expect(filterSosTasks(SOS_COMPANY_TASKS, chip, query)).toHaveLength(count);
  expect(SOS_PEOPLE_TASKS).toHaveLength(25);
});

// The chosen task outlives the chip and the search that hide it from the list. Changing the tab
// drops both the search text and the choice, so the message falls back to the general wording.
it('asks for the chosen task, also when the search hides it, until the tab changes', async () => {
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  const ask = async () => {
    await page.getByRole('button', { name: 'Написать помощнику' }).click();
    // The address is decoded so that the expected message can be written in plain Russian.
    return decodeURIComponent(String(opened.mock.lastCall?.[0]));
  };
  open('sos');
  await page.getByRole('button', { name: 'Аудит серверов' }).click();
  await page.getByRole('button', { name: 'Бизнес', exact: true }).click();
  await page.getByLabelText('Найти услугу').fill('такого нет');
  expect(await ask()).toBe('https://t.me/household_help?text=Нужна помощь: Аудит серверов');
  await page.getByRole('tab', { name: 'Людям' }).click();
  // Waiting for the empty search field makes sure that the other tab is on screen before the
  // button is pressed.
  await expect.element(page.getByLabelText('Найти вопрос')).toHaveValue('');
  expect(await ask()).toBe('https://t.me/household_help?text=Нужна помощь: помощь человеку');
});

// Of a screen 300 pixels high, more than half must remain for the text itself.
it('gives a note the room that a phone’s keyboard leaves', async () => {
  await page.viewport(360, 300);
  enterAccount(bareJid('mama@household.test'));
  document.body.classList.add('kb-open');
  show(
    <div style={{ height: 300 }}>
      <ServiceView id="zerorev" onBack={() => {}} />
    </div>,
  );
  await page.getByRole('button', { name: 'Новая', exact: true }).click();
  const text = page.getByLabelText('Текст');
  await text.click();
  expect(text.element().clientHeight).toBeGreaterThan(150);
  // The hook after each test empties the body but doesn't touch its classes, so this one is
  // removed here.
  document.body.classList.remove('kb-open');
});
