import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { householdAccounts, startServer } from '../../session/testing';
import { drawChat, fillChat, ME, PEER } from '../messages/household.fixture';
import { openChat } from '../parts/chat-view';
import { stageFiles } from './stage-files';
import { addStaged } from './staged';

const OTHER = bareJid('vera@household.test');
const PHOTO = new File(['photo'], 'Дача.png', { type: 'image/png' });
const LETTER = new File(['letter'], 'Письмо.pdf', { type: 'application/pdf' });

let stop = () => {};

const strip = () => page.getByRole('region', { name: 'Вложения' });
const field = () => page.getByLabelText('Сообщение', { exact: true });
const names = () =>
  [...document.querySelectorAll<HTMLElement>('.staged li')].map((item) => item.title);

function give(to: string, type: string, files: File[], text = ''): void {
  const dataTransfer = new DataTransfer();
  for (const file of files) dataTransfer.items.add(file);
  if (text) dataTransfer.setData('text/plain', text);
  const init = { bubbles: true, cancelable: true };
  const event =
    type === 'paste'
      ? new ClipboardEvent(type, { ...init, clipboardData: dataTransfer })
      : new DragEvent(type, { ...init, dataTransfer });
  document.querySelector(to)?.dispatchEvent(event);
}

beforeEach(() => {
  fillChat([]);
  stop = drawChat();
});
afterEach(() => stop());

it('takes files that are pasted or dropped on it, and asks how photos should go', async () => {
  give('.composer textarea', 'paste', [PHOTO], 'Дача');
  await expect.element(strip()).toBeVisible();
  expect(field().element()).toHaveValue('');
  give('.composer', 'dragenter', [LETTER]);
  await expect.element(page.getByText('Отпустите файлы для отправки')).toBeVisible();
  give('.composer', 'drop', [LETTER]);
  await expect.poll(names).toEqual(['Дача.png', 'Письмо.pdf']);

  // Over one part of the chat and the next, and away.
  const hint = page.getByText('Отпустите файлы, чтобы отправить');
  for (const [part, type] of [
    ['.chat-header', 'dragenter'],
    ['.message-list', 'dragenter'],
    ['.chat-header', 'dragleave'],
  ] as const) {
    give(part, type, [LETTER]);
  }
  await expect.element(hint).toBeVisible();
  give('.message-list', 'dragleave', [LETTER]);
  await expect.element(hint).not.toBeInTheDocument();

  give('.message-list', 'drop', [LETTER]);
  await expect.poll(names).toHaveLength(3);
  give('.message-list', 'drop', [PHOTO, LETTER]);
  await expect.element(page.getByText('2 файла')).toBeVisible();
  await userEvent.click(page.getByRole('button', { name: 'Без сжатия' }).last());
  await expect.element(strip()).toHaveTextContent('5 · 28 Б · без сжатия');
  await userEvent.click(page.getByRole('button', { name: 'Сжать' }));
  await expect.element(strip()).toHaveTextContent('5 · 28 Б · сжать');
});

it('keeps files for the chat and the account in which they were chosen', async () => {
  give('.composer', 'drop', [PHOTO, LETTER]);
  await expect.poll(names).toEqual(['Дача.png', 'Письмо.pdf']);
  useSession.getState().touchContact(OTHER, '', 1);
  openChat(OTHER);
  await expect.poll(names).toEqual([]);
  openChat(PEER);
  await expect.poll(names).toEqual(['Дача.png', 'Письмо.pdf']);
  await userEvent.click(page.getByRole('button', { name: 'Убрать' }).first());
  await expect.poll(names).toEqual(['Письмо.pdf']);

  // Logged out, and in again.
  useSession.setState({ jid: null });
  fillChat([]);
  openChat(PEER);
  await expect.poll(names).toEqual([]);
});

it('leaves out only what is empty', async () => {
  give('.composer', 'drop', [PHOTO, new File([], 'Пусто.txt'), LETTER]);
  await expect.poll(names).toEqual(['Дача.png', 'Письмо.pdf']);
  await expect.element(page.getByText('«Пусто.txt» – пустой файл')).toBeVisible();
});

it('draws no document, whose parts could take all the memory', async () => {
  give('.composer', 'drop', [PHOTO, new File(['<svg/>'], 'Герб.svg', { type: 'image/svg+xml' })]);
  await expect.poll(names).toEqual(['Дача.png', 'Герб.svg']);
  expect(document.querySelectorAll('.staged img')).toHaveLength(1);
});

it('sends the text, then photos, then other files, and gives back what can not be kept', async () => {
  addStaged(PEER, [LETTER, new File([], 'Пусто.txt'), PHOTO], 'auto');
  await userEvent.fill(field(), 'Это наша дача');
  await userEvent.keyboard('{Enter}');
  await userEvent.fill(field(), 'Приезжайте!');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Не удалось отправить: Пустой файл').first()).toBeVisible();
  await expect.poll(names).toEqual(['Пусто.txt']);
  const sent = () => useSession.getState().messages[conversationKey(ME, PEER)];
  await expect
    .poll(sent)
    .toMatchObject([
      { body: 'Это наша дача' },
      { fileName: 'Дача.png', mediaKind: 'image' },
      { fileName: 'Письмо.pdf', mediaKind: 'file', fileSize: LETTER.size },
      { body: 'Приезжайте!' },
    ]);
});

it('says at once what the server will not take', async () => {
  const { mama } = await householdAccounts(await startServer({ maxFileBytes: 2000 }));
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
  useSession.getState().touchContact(PEER, '', 1);
  openChat(PEER);
  stageFiles(PEER, [PHOTO]);
  stageFiles(PEER, [LETTER, new File([new Uint8Array(2001)], 'Фильм.mp4')]);
  await expect.element(page.getByText('«Фильм.mp4» больше 2.0 КБ')).toBeVisible();
  await expect.poll(names).toEqual(['Дача.png']);
  await disconnectXmpp();
});

it('keeps everything within reach over a small phone’s keyboard', async () => {
  await page.viewport(360, 340);
  const pane = document.querySelector('.chat-pane') as HTMLElement;
  pane.style.height = '308px';
  document.body.classList.add('kb-open');
  const isInside = (part: string) => {
    const { top, bottom } = (pane.querySelector(part) as Element).getBoundingClientRect();
    const { top: ceiling, bottom: floor } = pane.getBoundingClientRect();
    return top >= ceiling && bottom <= floor;
  };
  try {
    stageFiles(PEER, [PHOTO]);
    await expect.element(strip()).toBeVisible();
    await field().fill('Подробно и обстоятельно. '.repeat(20));
    expect(['.chat-header', '.staged', '.composer-send'].filter((part) => !isInside(part))).toEqual(
      [],
    );
    await page.getByRole('button', { name: 'Смайлы и стикеры' }).click();
    await expect.poll(() => isInside('.sticker-picker')).toBe(true);
  } finally {
    document.body.classList.remove('kb-open');
    await page.viewport(900, 700);
  }
});
