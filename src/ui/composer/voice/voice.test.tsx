import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { conversationKey } from '../../../chats/conversation';
import { useSession } from '../../../chats/store';
import { bareJid } from '../../../common/jid';
import { failQueuedTexts } from '../../../messaging/sending/send';
import {
  drawChat,
  fillChat,
  ME,
  makeMessages,
  PEER,
  preparePage,
} from '../../messages/household.fixture';
import { openChat } from '../../parts/chat-view';
import { useNavigation } from '../../parts/navigation';
import { clearAllChatDrafts } from '../drafts';
import { useVoice } from './recorder';

const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
let stop = () => {};

const microphone = () => page.getByRole('button', { name: 'Записать голосовое' });
const send = () => page.getByRole('button', { name: 'Отправить голосовое' });
const bar = () => page.getByRole('group', { name: 'Запись голосового' });
const speak = () => expect.element(bar()).toHaveTextContent('0:01');
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(async () => {
  await preparePage();
  capture.mockClear();
  useNavigation.setState({ isPhone: false });
  fillChat(makeMessages(0, 5));
  clearAllChatDrafts();
  stop = drawChat();
});
afterEach(async () => {
  stop();
  await expectClosed();
  failQueuedTexts();
});

describe('the held button', () => {
  it.each([
    ['sends at the release', [-20, 0], 1],
    ['cancels when it is let go on the left', [-50, 0], 0],
    ['cancels by itself further left', [-80, 0], 0],
  ])('%s', async (_, [x = 0, y = 0], messages) => {
    const pointer = await press();
    await speak();
    await pointer.move(x, y);
    await pointer.release();
    await expect.element(bar()).not.toBeInTheDocument();
    await expect.poll(sent).toHaveLength(messages);
    // Nor does the click that the release brings begin another one.
    await pause(100);
    expect(capture).toHaveBeenCalledOnce();
  });

  it.each([
    ['by itself far up', -75],
    ['when it is let go a little above', -45],
  ])('lets go of the hand %s', async (_, y) => {
    const pointer = await press();
    await pointer.move(0, y);
    await pointer.release();
    await expect.element(bar()).toHaveTextContent('замок: руки свободны');
    await speak();
    await send().click();
    await expect.poll(sent).toHaveLength(1);
    expect(sent()).toMatchObject([{ mediaKind: 'audio', mime: 'audio/webm' }]);
  });

  it('says that nothing was heard of a hand that is gone before the microphone is there', async () => {
    let allow = () => {};
    const { getUserMedia } = MediaDevices.prototype;
    capture.mockImplementationOnce(async (constraints) => {
      await new Promise<void>((resolve) => {
        allow = resolve;
      });
      return getUserMedia.call(navigator.mediaDevices, constraints);
    });
    const pointer = await press();
    await expect.poll(() => capture.mock.calls).toHaveLength(1);
    await pointer.release();
    await expect.element(bar()).not.toBeInTheDocument();
    await expect.element(page.getByRole('alert')).toHaveTextContent('ничего не записано');
    allow();
    await expectClosed();
    expect(sent()).toEqual([]);
  });
});

it('records from one click to the next, also by keyboard, and keeps it on Escape', async () => {
  await microphone().click();
  await speak();
  await send().click();
  await expect.poll(sent).toHaveLength(1);

  const button = microphone().element() as HTMLElement;
  button.focus();
  await userEvent.keyboard('{Enter}');
  await speak();
  await userEvent.keyboard('{Enter}');
  await expect.poll(sent).toHaveLength(2);
  button.focus();
  await userEvent.keyboard(' ');
  await speak();
  await userEvent.keyboard('{Escape}');
  await expect.element(bar()).not.toBeInTheDocument();
  expect(sent()).toHaveLength(2);
  await page.getByRole('button', { name: 'Отправить', exact: true }).click();
  await expect.poll(sent).toHaveLength(3);
  expect(sent().at(-1)).toMatchObject({ mediaKind: 'audio' });
});

it('is one button for voice and film on a phone: a tap chooses, a long press records', async () => {
  useNavigation.setState({ isPhone: true });
  const pointer = await press();
  await speak();
  await pointer.release();
  await expect.poll(sent).toHaveLength(1);
  await microphone().click();
  const film = page.getByRole('button', { name: 'Записать каку' });
  await film.click();
  await microphone().click();
  expect(capture).toHaveBeenCalledOnce();
  const { x, y } = centreOf(film.element());
  const touch = (type: 'touchStart' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    cdp().send('Input.dispatchTouchEvent', { type, touchPoints });
  await touch('touchStart', [{ x, y }]);
  const camera = page.getByRole('dialog', { name: 'Кака' });
  await expect.element(camera).toBeVisible();
  expect(page.getByText('держите её').elements()).toEqual([]);
  await touch('touchEnd', []);
  // The press that a browser makes of it would come now.
  await pause(300);
  await expect.element(camera).toBeVisible();
  useVoice.getState().switchToFilms(false);
});

it('still sends what was said before the microphone was pulled out', async () => {
  await microphone().click();
  await speak();
  const stream: MediaStream = await capture.mock.results[0]?.value;
  for (const track of stream.getTracks()) track.stop();
  await expect.element(bar()).toHaveTextContent('микрофон отключился');
  await send().click();
  await expect.poll(sent).toHaveLength(1);
});

it('waits in its chat when another one is opened, and sends nothing', async () => {
  await microphone().click();
  await speak();
  const other = bareJid('vera@household.test');
  useSession.getState().touchContact(other, '', 1);
  openChat(other);
  await expect.element(microphone()).toBeVisible();
  await expectClosed();
  expect(sent()).toEqual([]);
  openChat(PEER);
  await expect.element(page.getByRole('region', { name: 'Вложения' })).toHaveTextContent('Голос');
});

it.each([
  ['NotAllowedError', 'Разрешите его'],
  ['NotFoundError', 'Подключите его'],
  ['NotReadableError', 'другая программа'],
])('says what to do after a %s', async (name, words) => {
  capture.mockRejectedValueOnce(new DOMException('', name));
  await microphone().click();
  await expect.element(page.getByRole('alert').last()).toHaveTextContent(words);
  await expect.element(bar()).not.toBeInTheDocument();
});

function sent() {
  const messages = useSession.getState().messages[conversationKey(ME, PEER)] ?? [];
  return messages.filter(({ receipt }) => receipt === 'sending');
}

/** Every microphone that was opened. */
async function expectClosed(): Promise<void> {
  const tracks = async () => {
    const streams = await Promise.all(capture.mock.results.map(({ value }) => value));
    return streams.flatMap((stream: MediaStream) => stream.getTracks());
  };
  await expect
    .poll(async () =>
      (await tracks().catch(() => [])).filter((track) => track.readyState === 'live'),
    )
    .toEqual([]);
}

/** Where the browser's own mouse and fingers find it. */
function centreOf(element: Element) {
  const place = element.getBoundingClientRect();
  // The test's page lies in a frame.
  const frame = window.frameElement?.getBoundingClientRect() ?? { x: 0, y: 0 };
  return { x: frame.x + place.x + place.width / 2, y: frame.y + place.y + place.height / 2 };
}

/** Holds the microphone's button with the browser's own mouse. */
async function press() {
  const from = centreOf(microphone().element());
  const act = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) =>
    cdp().send('Input.dispatchMouseEvent', {
      type,
      x: from.x + x,
      y: from.y + y,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
    });
  let at = { x: 0, y: 0 };
  await act('mousePressed', 0, 0);
  await expect.element(bar()).toBeVisible();
  return {
    async move(x: number, y: number) {
      await act('mouseMoved', x / 2, y / 2);
      await act('mouseMoved', x, y);
      at = { x, y };
    },
    release: () => act('mouseReleased', at.x, at.y),
  };
}
