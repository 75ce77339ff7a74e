import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { failQueuedTexts } from '../../messaging/sending/send';
import { useStickers } from '../../messaging/stickers/sticker-packs';
import { drawChat, fillChat, ME, makeMessages, PEER } from '../messages/household.fixture';
import { clearAllChatDrafts } from './drafts';

let stop = () => {};

const button = (name: string) => page.getByRole('button', { name, exact: true });
const sent = () => {
  const messages = useSession.getState().messages[conversationKey(ME, PEER)] ?? [];
  return messages.filter(({ receipt }) => receipt === 'sending');
};

beforeEach(async () => {
  const { packs, removePack } = useStickers.getState();
  for (const { id } of packs) await removePack(id);
  fillChat(makeMessages(0, 20));
  clearAllChatDrafts();
  stop = drawChat();
  await userEvent.keyboard('Смотри');
  await button('Смайлы и стикеры').click();
  await button('Стикеры').click();
});
afterEach(() => {
  stop();
  failQueuedTexts();
});

async function importFiles(...names: string[]): Promise<void> {
  const surface = new OffscreenCanvas(20, 20);
  surface.getContext('2d')?.fillRect(0, 0, 20, 20);
  const blob = await surface.convertToBlob();
  const files = names.map((name) => new File([blob], name, { type: 'image/png' }));
  await button('Добавить пак').click();
  await userEvent.upload(
    page.elementLocator(document.querySelector('.pack-import [type=file]') as Element),
    files,
  );
  await expect.element(button(names[0] ?? '')).toBeVisible();
}

it('sends a sticker with one click, and leaves the text alone', async () => {
  await importFiles('кот.png', 'пёс.png');
  await button('пёс.png').click();
  await expect.poll(sent).toMatchObject([{ mediaKind: 'sticker', fileName: 'пёс.png' }]);
  await expect.element(button('Стикеры')).not.toBeInTheDocument();
  const field = page.getByLabelText('Сообщение', { exact: true });
  await expect.element(field).toHaveValue('Смотри');
  await expect.element(field).toHaveFocus();
  await button('Смайлы и стикеры').click();
  await expect.element(button('кот.png')).toBeVisible();
});

it('gathers the favourites of all packs', async () => {
  await importFiles('кот.png');
  await importFiles('пёс.png', 'щенок.png');
  await page.getByTitle('В избранное').first().click();
  await page.getByTitle('кот (1)').click();
  await page.getByTitle('В избранное').click();
  await page.getByTitle('Избранные стикеры').click();
  const shown = () =>
    [...document.querySelectorAll('.sticker')].map((sticker) => sticker.ariaLabel);
  await expect.poll(shown).toEqual(['кот.png', 'пёс.png']);
  await page.getByTitle('Убрать из избранного').first().click();
  await page.getByTitle('Убрать из избранного').click();
  await expect.element(page.getByText(/^Нет избранных/)).toBeVisible();
});

it('asks for a pack on Enter, sends nothing, and keeps what was typed', async () => {
  await button('Добавить пак').click();
  await page.getByLabelText('Ссылка на пак').fill('Cats');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText(/^Нет токена бота/)).toBeVisible();
  expect(sent()).toEqual([]);
  await userEvent.keyboard('{Escape}');
  await button('Смайлы и стикеры').click();
  await expect.element(page.getByLabelText('Ссылка на пак')).toHaveValue('Cats');
});
