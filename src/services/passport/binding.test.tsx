/*
 * Runs the passport screen in a browser against a test relay and follows the Telegram binding
 * through confirmation, refusal, expiry, outage and change of account. Each test starts with empty
 * storage and its own relay, opens the screen for an account, clicks through to a bind code and
 * then tells the relay how to answer. `open` may be called again within a test to stand for a
 * fresh visit. The checks read the chip, the help text, the bot section and the stored data.
 */
import { Profiler } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { startRelay, type TestRelay } from '../../platform/testing/servers';
import { forgetBinding } from '../relay/binding';
import { PassportScreen } from './PassportScreen';

const MAMA = bareJid('mama@household.test');
const PAPA = bareJid('papa@household.test');
/**
 * Five stats, one more than the screen shows: "Трафик" is the fourth and must appear, "Баланс" the
 * fifth and must not.
 */
const REPORT = {
  services: {
    vpn: {
      title: 'VPN',
      stats: ['Подписка', 'Линия', 'Устройства', 'Трафик', 'Баланс'].map((label, at) => ({
        label,
        value: at,
      })),
    },
  },
};

let relay: TestRelay;
let root: Root | undefined;
/**
 * Counts the commits the `Profiler` reports, so a test can prove that the screen has come to rest.
 */
let draws = 0;
/**
 * Keeps the link from opening a real tab and records its address, from which `begin` takes the
 * code.
 */
const openLink = vi.spyOn(window, 'open').mockReturnValue(null);

beforeEach(async () => {
  localStorage.clear();
  relay = await startRelay();
  useSettings.setState({ passportRelayUrl: `${relay.url}/`, passportTokens: '' });
});

// The screen goes before the session and the relay, so that it does not react to the reset or go
// on asking a stopped server.
afterEach(async () => {
  root?.unmount();
  useSession.getState().reset();
  await relay.stop();
});

/** The passport of somebody who is logged in, or of a guest. */
function open(jid = ''): void {
  // Unmounts the earlier screen first, so two passports are not on the page at once and the
  // locators stay unambiguous.
  root?.unmount();
  useSession.setState({ jid: jid ? bareJid(jid) : null });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <Profiler id="passport" onRender={() => draws++}>
      <PassportScreen displayName={jid} domain="" jid={jid} onLogout={() => {}} />
    </Profiler>,
  );
}

/**
 * Clicks the button and returns the code from the opened link. Clearing the mock first makes
 * `calls[0]` the link of this click. The code keeps its "bind_" prefix, being everything after the
 * "=".
 */
async function begin(name = 'Привязать Telegram'): Promise<string> {
  openLink.mockClear();
  await button(name).click();
  const [link = ''] = openLink.mock.calls[0] ?? [];
  expect(link).toMatch(/^https:\/\/t\.me\/household_vpn_bot\?start=bind_[\da-f]{24}$/);
  return String(link).split('=')[1] ?? '';
}

/**
 * The report is handed to the relay before the confirmation, so the data is there by the time the
 * screen learns the token.
 */
async function bind(jid: string, token: string): Promise<void> {
  open(jid);
  const code = await begin();
  await relay.report(token, REPORT);
  await relay.confirm(code, token, { id: 7, username: 'mama_home' });
  await expect.element(chip).toHaveTextContent('Telegram: подтверждён · mama_home');
}

const button = (name: string) => page.getByRole('button', { name });
/**
 * Locators look the element up anew at each use, so these constants stay valid after `open` has
 * replaced the screen.
 */
const chip = page.getByText(/^Telegram: /);
const bots = page.getByRole('region', { name: 'Из ботов Telegram' });
const stored = () => JSON.stringify({ ...localStorage });

it('binds the account, shows what the bots report, and rests', async () => {
  await bind(MAMA, 'token-1');
  await expect.element(bots.getByText('Трафик')).toBeVisible();
  await expect.element(bots.getByText('Баланс')).not.toBeInTheDocument();
  await expect.element(button('Привязать Telegram')).not.toBeInTheDocument();

  open(MAMA);
  await expect.element(bots.getByText('Трафик')).toBeVisible();
  // The first pause lets loading finish, then the counter is set to zero. A single commit in the
  // next 300 ms fails the test, which catches a screen that keeps redrawing itself.
  await new Promise((resolve) => setTimeout(resolve, 300));
  draws = 0;
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(draws).toBe(0);

  open(PAPA);
  await expect.element(chip).toHaveTextContent('Telegram: не привязан');
  await expect.element(bots).not.toBeInTheDocument();
});

it('offers the binding again after the relay has revoked the token', async () => {
  await bind(MAMA, 'token-1');
  // A relay that fails is not one that revokes: after status 500 the name must stay. Only the
  // later answer for the withdrawn report may remove the binding.
  await relay.be({ status: 500 });
  open(MAMA);
  await expect.element(chip).toHaveTextContent('mama_home');
  await relay.be({ status: 0 });
  await relay.report('token-1', null);
  open(MAMA);
  await expect.element(chip).toHaveTextContent('Telegram: не привязан');
  await expect.element(bots).not.toBeInTheDocument();
  await expect.element(button('Привязать Telegram')).toBeVisible();
});

it('goes on with a new code after a used one and after an old one', async () => {
  open(MAMA);
  await relay.refuse(await begin());
  await expect.element(chip, { timeout: 10_000 }).toHaveTextContent('Telegram: не привязан');
  const help = button('Как работает привязка Telegram');
  await help.click();
  await expect.element(page.getByText(/Начните привязку заново/)).toBeVisible();
  await help.click();

  // The clock is turned back 16 minutes just for the click, so the request is born old. With the
  // real clock restored the code is past its time, and the test need not wait.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 16 * 60_000);
  const old = await begin();
  now.mockRestore();
  // The same button opens and closes the help. It is closed again before the next step, so that
  // each click has a known effect.
  await help.click();
  await expect.element(page.getByText(/^Код устарел/)).toBeVisible();
  await help.click();
  const code = await begin('Открыть запрос заново');
  expect(code).not.toBe(old);
  // Confirmed without a user name, so the chip has to fall back to the numeric id 7.
  await relay.confirm(code, 'token-2', { id: 7 });
  await expect.element(chip, { timeout: 10_000 }).toHaveTextContent('Telegram: подтверждён · 7');
});

it('says that the relay is away, and finds it again', async () => {
  await relay.be({ status: 503 });
  open(MAMA);
  // The request is opened while the relay answers 503. It must survive the outage, because this
  // same code is confirmed later and has to bind without another click.
  const code = await begin();
  await button('Как работает привязка Telegram').click();
  await expect.element(page.getByText('Сервер привязки ответил 503')).toBeVisible();
  await expect.element(chip).toHaveTextContent('Telegram: запрос открыт');
  await relay.confirm(code, 'token-3', { username: 'mama_home' });
  await relay.be({ status: 0 });
  await expect.element(chip, { timeout: 10_000 }).toHaveTextContent('mama_home');
});

it('drops an answer that comes after the account has changed or left', async () => {
  await relay.be({ delayMs: 800 });
  const anna = 'anna@household.test';
  // Two ways to leave: another account opens the passport, or the binding is forgotten while the
  // screen stays. The second round uses a different account, so nothing from the first can help it
  // pass.
  for (const [jid, leave] of [[MAMA, () => open(PAPA)] as const, [anna, forgetBinding] as const]) {
    open(jid);
    const code = await begin();
    await relay.confirm(code, 'late-token', { username: 'mama_home' });
    // Waits until the relay has received the question. Leaving sooner would test a request that
    // was never sent.
    await expect.poll(relay.asked).toContain(`/v1/bind/${code}`);
    leave();
    // Longer than the relay's delay of 800 ms, so the late answer has had time to arrive before
    // the chip and the storage are checked.
    await new Promise((resolve) => setTimeout(resolve, 1_000));
    await expect.element(chip).toHaveTextContent('Telegram: не привязан');
    expect(stored()).not.toMatch(/late-token|mama_home/);
  }
});

it('asks no relay whose address is still being typed', async () => {
  open(MAMA);
  useSettings.getState().setOpen(true);
  // The request is begun with the settings open. Silence for 300 ms shows that it is held back,
  // and closing the settings must then let it go without another click.
  await begin();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(await relay.asked()).toEqual([]);
  useSettings.getState().setOpen(false);
  await expect.poll(relay.asked).not.toEqual([]);
});

it('offers a guest nothing that needs an account', async () => {
  open();
  await expect.element(chip).toHaveTextContent('Telegram: не привязан');
  await expect.element(button('Привязать Telegram')).not.toBeInTheDocument();
  await button('Как работает привязка Telegram').click();
  await expect.element(page.getByText(/^Без аккаунта/)).toBeVisible();
});

it('takes over what older versions have stored', async () => {
  await relay.report('old-token', REPORT);
  // These keys name no account. The first account to open the passport takes them over, and the
  // one opened after it must not inherit the binding.
  localStorage.setItem('orvanta.passport.telegram', 'tg:mama_home');
  localStorage.setItem('orvanta.passport.session', '{"token":"old-token","at":1}');
  open(MAMA);
  await expect.element(chip).toHaveTextContent('mama_home');
  await expect.element(bots.getByText('Подписка')).toBeVisible();
  // The entry kept for the account holds the time but no longer the token.
  expect(localStorage.getItem(`orvanta.passport.session:${MAMA}`)).toBe('{"at":1}');
  open(PAPA);
  await expect.element(chip).toHaveTextContent('не привязан');
});
