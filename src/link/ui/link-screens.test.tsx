import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { installSubstitutes } from '../../bridge/bridge';
import { enterAccount } from '../../chats/account';
import { setDevices } from '../../chats/live-rooms';
import { serverNow } from '../../chats/server-clock';
import { NS, xml } from '../../chats/stanza';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { offerBack } from '../../kit/back-stack';
import { QuestionHost } from '../../kit/QuestionDialog';
import { askFirst, dismissQuestion } from '../../kit/question';
import { useSettings } from '../../platform/settings';
import { shownScreen } from '../../platform/shown-screen';
import { useLinkBook } from '../book';
import type { DeskId, LinkKind } from '../desk-id';
import { denyLinkSession, startLinkWith } from '../link';
import { isLinkChatSeen } from '../open-hub';
import { takeLinkControl } from '../receive';
import { type LinkSession, NO_DESK, NO_SESSION, useDeskState, useLinkSession } from '../state';
import { LinkHub } from './LinkHub';
import { LinkWindows } from './LinkWindows';
import '../../platform/look.css';

const ME = bareJid('baba@household.test');
const MISHA = bareJid('misha@household.test');
const OLYA = bareJid('olya@household.test');

let root: Root;

beforeEach(() => {
  const linkTunnels = async () => ({ platform: 'win32', sshText: 'STATE=Stopped' });
  vi.stubGlobal('ruredazidar', { platform: 'win32', linkTunnels });
  installSubstitutes({});
  enterAccount(ME);
  const contacts = [
    { jid: OLYA, name: 'Оля', subscription: 'both' as const },
    { jid: MISHA, name: 'Миша', subscription: 'both' as const },
    { jid: bareJid('spam@elsewhere.test'), name: 'Чужой', subscription: 'none' as const },
  ];
  useSession.setState({ jid: ME, contacts, activeJid: null });
  root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <>
        <LinkHub />
        <LinkWindows />
        <QuestionHost />
      </>,
    ),
  );
});

afterEach(() => {
  flushSync(() => root.unmount());
  useLinkSession.setState(NO_SESSION);
  useSettings.setState({ linkDeny: [] });
  enterAccount(null);
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

const button = (name: string | RegExp) => page.getByRole('button', { name });
const change = (session: Partial<LinkSession>) =>
  flushSync(() => useLinkSession.setState({ ...NO_SESSION, ...session }));
const hasPin = () => /\d{4} \d{4}/.test(document.body.textContent);

function know(jid: typeof MISHA, kind: LinkKind, open = false): void {
  const device = { id: '482190337' as DeskId, jid, kind, open, at: Date.now() };
  flushSync(() => useLinkBook.setState({ devices: [device] }));
}

it('shows the PIN after a press, and to nobody who may see this screen', async () => {
  await button('Показать PIN').click();
  expect(hasPin()).toBe(true);
  change({ phase: 'pin', peer: MISHA, peerKind: 'web' });
  expect(hasPin()).toBe(false);
  await expect.element(button('Новый PIN')).toBeDisabled();
  change({});
  expect(hasPin()).toBe(false);
  await button('Показать PIN').click();
  expect(hasPin()).toBe(true);
  // A call shows the screen as well.
  const canvas = document.createElement('canvas');
  canvas.getContext('2d');
  const [picture] = canvas.captureStream().getVideoTracks();
  if (!picture) throw new Error('no picture');
  flushSync(() => shownScreen.begin(picture));
  expect(hasPin()).toBe(false);
  await button('Новый PIN').click();
  await button('Сменить').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('PIN на нём не показываем');
  expect(hasPin()).toBe(false);
  picture.stop();
  await button('Показать PIN').click();
  expect(hasPin()).toBe(true);
});

it('reaches out at the second press on the same person, and only to a computer', async () => {
  expect(button(/Чужой/).elements()).toEqual([]);
  await button('Миша').click();
  await button('Оля').click();
  expect(page.getByRole('alert').elements()).toEqual([]);
  await button('Оля. Ещё раз – открыть окно').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Нет сети');
  know(OLYA, 'android');
  await button(/^Оля\. /).click();
  await expect
    .element(page.getByRole('alert').last())
    .toHaveTextContent('Окно управления открывается к компьютеру.');
  // It may be a computer that has yet to compare this device.
  setDevices(OLYA, [`${OLYA}/ruredazidar.abc123`]);
  await button(/^Оля\. /).click();
  await expect.element(page.getByRole('alert').last()).toHaveTextContent('Нет сети');
});

it('says at each person what a press does', async () => {
  const hint = () => button(/^Миша/).element().querySelector('small')?.textContent;
  expect(hint()).toBe('Два нажатия открывают окно');
  know(MISHA, 'windows');
  expect(hint()).toBe('компьютер – «Принять»');
  know(MISHA, 'windows', true);
  expect(hint()).toBe('компьютер – по PIN');
  await button('Миша').click();
  expect(hint()).toBe('Ещё раз – окно Link. С PIN войдёт сразу.');
  const pin = page.getByRole('textbox', { name: 'PIN того компьютера' });
  await pin.fill('12 345 678');
  expect(hint()).toBe('Ещё раз – открыть окно');
  // The PIN of one computer is never sent to another.
  await button('Оля').click();
  await expect.element(pin).toHaveValue('');
});

it('keeps out whom the user refuses, until they may come again', async () => {
  const other = 'papa@household.test';
  useSettings.setState({ linkDeny: ['Misha@household.test', other] });
  const misha = page.getByRole('switch', { name: 'Пускать Миша' });
  await expect.element(misha).not.toBeChecked();
  await misha.click();
  expect(useSettings.getState().linkDeny).toEqual([other]);
  await misha.click();
  expect(useSettings.getState().linkDeny).toEqual([other, MISHA]);
});

it('changes nothing of who may come while somebody else has the mouse', async () => {
  change({ phase: 'up', peer: MISHA, peerKind: 'web' });
  const access = [
    page.getByRole('switch', { name: 'Доступ без подтверждения' }),
    page.getByRole('switch', { name: 'Пускать Оля' }),
    button('Прокинуть SSH'),
  ];
  for (const one of access) await expect.element(one).toBeEnabled();
  flushSync(() => useDeskState.setState({ control: 'on' }));
  for (const one of access) await expect.element(one).toBeDisabled();
  useDeskState.setState(NO_DESK);
});

it('lets the visited end it over whatever is open', async () => {
  change({ phase: 'up', peer: MISHA, peerKind: 'web' });
  const plaque = page.getByRole('status').filter({ hasText: 'Идёт сеанс' });
  await expect.element(plaque).toHaveTextContent('Миша');
  await plaque.getByRole('button', { name: 'Остановить' }).click();
  expect(useLinkSession.getState().phase).toBe('idle');
  await expect.element(plaque).not.toBeInTheDocument();
});

it('leads from the plaque to the visit, however far down the page is', async () => {
  change({ phase: 'up', peer: MISHA, peerKind: 'web' });
  const visit = page.getByRole('region', { name: 'Сеанс' });
  button('Открыть').element().scrollIntoView({ block: 'start' });
  await expect.element(visit).not.toBeInViewport();
  await button(/^Идёт сеанс/).click();
  await expect.element(visit).toBeInViewport({ ratio: 0.9 });
});

it('knows whether the visited reads what is written there', () => {
  change({ phase: 'up', peer: MISHA, peerKind: 'web' });
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  scrollTo(0, 0);
  expect(isLinkChatSeen()).toBe(true);
  flushSync(() => void askFirst('Сменить PIN?', 'Сменить'));
  expect(isLinkChatSeen()).toBe(false);
  flushSync(dismissQuestion);
  button('Открыть').element().scrollIntoView({ block: 'start' });
  expect(isLinkChatSeen()).toBe(false);
  vi.restoreAllMocks();
});

it('says where a number is typed that it is looked for, and over any screen how that has ended', async () => {
  const dial = button('Открыть').element();
  dial.scrollIntoView({ block: 'end' });
  const before = dial.getBoundingClientRect().top;
  change({ phase: 'seek', caller: true, peerKind: 'windows', note: 'Ищем этот номер.' });
  const search = page.getByRole('region', { name: 'Сеанс' });
  await expect.element(search).toBeInViewport({ ratio: 1 });
  // It has come below the button, and made room for itself by scrolling alone.
  expect(search.element().getBoundingClientRect().top).toBeGreaterThan(
    dial.getBoundingClientRect().bottom,
  );
  expect(dial.getBoundingClientRect().top).toBeLessThanOrEqual(before);
  change({ note: 'Номер не нашёлся.' });
  await expect.element(page.getByRole('alert')).toHaveTextContent('Номер не нашёлся.');
  change({ phase: 'seek', caller: true, peerKind: 'windows' });
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

it('asks before Back ends a session, and forgets the question with it', async () => {
  // As on a phone, which opens no windows.
  vi.stubGlobal('open', () => null);
  change({ phase: 'up', peer: MISHA, peerKind: 'windows', caller: true });
  flushSync(() => void offerBack());
  await expect.element(page.getByRole('dialog', { name: 'Завершить сеанс?' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(useLinkSession.getState().phase).toBe('up');
  flushSync(() => void offerBack());
  change({});
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});

it('lets somebody ask, and no key that was meant for a text answers', async () => {
  change({ phase: 'in', peer: MISHA, peerKind: 'web', note: 'Хотят связаться.' });
  await expect.element(page.getByRole('dialog')).toHaveTextContent('Миша');
  await userEvent.keyboard(' {Enter}{Escape}');
  expect(useLinkSession.getState().phase).toBe('in');
});

it('neither calls nor rings in a browser that can’t', () => {
  const isRung = (sid: string) => {
    const hello = { xmlns: NS.LINK, action: 'hello', sid, id: '123456789', kind: 'web' };
    const link = xml('link', { ...hello, ts: String(serverNow()) });
    takeLinkControl(xml('message', { from: `${OLYA}/pc` }, link), 0, 1);
    return useLinkSession.getState().phase === 'in';
  };
  expect(isRung('first1')).toBe(true);
  denyLinkSession();
  vi.stubGlobal('RTCPeerConnection', undefined);
  expect(isRung('second2')).toBe(false);
  expect(startLinkWith(OLYA)).toBe('Этот браузер не умеет звонить');
});
