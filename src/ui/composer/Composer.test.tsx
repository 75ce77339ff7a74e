import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { failQueuedTexts } from '../../messaging/sending/send';
import { useSettings } from '../../platform/settings';
import { drawChat, fillChat, ME, makeMessages, PEER } from '../messages/household.fixture';
import { openChat } from '../parts/chat-view';
import { clearAllChatDrafts } from './drafts';

const OTHER = bareJid('vera@household.test');

let stop = () => {};

const field = () => page.getByLabelText('Сообщение', { exact: true });
const value = () => (field().element() as HTMLTextAreaElement).value;
const sent = () => {
  const messages = useSession.getState().messages[conversationKey(ME, PEER)] ?? [];
  return messages.filter(({ receipt }) => receipt === 'sending');
};

beforeEach(async () => {
  fillChat(makeMessages(0, 20));
  clearAllChatDrafts();
  useSettings.getState().patch({ enterToSend: true });
  stop = await drawChat();
  await expect.element(field()).toHaveFocus();
});
afterEach(() => {
  stop();
  failQueuedTexts();
});

it('sends on Enter, or only with Ctrl when the user wants it so', async () => {
  await userEvent.keyboard('  Купи{Shift>}{Enter}{/Shift}хлеб {Enter}');
  expect(sent()).toMatchObject([{ body: 'Купи\nхлеб' }]);
  expect(value()).toBe('');
  await userEvent.keyboard('   {Enter}');
  expect(sent()).toHaveLength(1);

  await userEvent.clear(field());
  useSettings.getState().patch({ enterToSend: false });
  await userEvent.keyboard('Да{Enter}нет{Control>}{Enter}{/Control}');
  expect(sent()[1]).toMatchObject({ body: 'Да\nнет' });
});

it('answers a message, and forgets that on Escape and with the chat', async () => {
  const answer = () => page.getByText('Ответ Боря');
  const reply = async () => {
    // Found by its text, it would be another one's in the minute that both name.
    const time = document.querySelector('[data-msg-id=m17] time');
    time?.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }));
    await expect.element(answer()).toBeVisible();
    await expect.element(field()).toHaveFocus();
  };
  await reply();
  await userEvent.keyboard('{Escape}');
  await expect.element(answer()).not.toBeInTheDocument();
  await reply();
  await userEvent.keyboard('Хорошо{Enter}');
  expect(sent()).toMatchObject([{ body: 'Хорошо', replyToId: 'm17', replyToFrom: PEER }]);
  await expect.element(answer()).not.toBeInTheDocument();

  await reply();
  await userEvent.keyboard('Да');
  useSession.getState().applyMessageCorrection(PEER, 'm17', 'Дашь 100 000?');
  await userEvent.keyboard('{Enter}');
  expect(sent()).toHaveLength(1);
  await expect.element(page.getByText('Дашь 100 000?').last()).toBeVisible();
  await userEvent.keyboard('{Enter}');
  expect(sent()[1]).toMatchObject({ body: 'Да', replyToBody: 'Дашь 100 000?' });

  await reply();
  useSession.getState().touchContact(OTHER, '', 1);
  openChat(OTHER);
  await expect.element(answer()).not.toBeInTheDocument();
});

it('keeps what was begun for its chat and account, until the user logs out', async () => {
  const { setOnline, touchContact } = useSession.getState();
  const open = async (account: string, chat: BareJid) => {
    // Signing out in between drops everything that isn't stored.
    useSession.setState({ jid: null });
    setOnline(`${account}/desk`);
    touchContact(chat, '', 1);
    openChat(chat);
    await expect.element(field()).toHaveFocus();
  };
  await userEvent.keyboard('Для Бори');
  await open(ME, OTHER);
  await expect.poll(value).toBe('');
  await userEvent.keyboard('Для Веры');
  await open(OTHER, PEER);
  await expect.poll(value).toBe('');
  await open(ME, PEER);
  await expect.poll(value).toBe('Для Бори');
  await userEvent.keyboard(' и Кати');
  await open(ME, OTHER);
  await expect.poll(value).toBe('Для Веры');
  await open(ME, PEER);
  await expect.poll(value).toBe('Для Бори и Кати');

  clearAllChatDrafts();
  await expect.poll(value).toBe('');
  expect(JSON.stringify(localStorage)).not.toContain('Для');
});

it('gives back what could not be sent', async () => {
  await userEvent.fill(field(), 'Звонок\u0007');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText(/^Не удалось отправить: /)).toBeVisible();
  expect(value()).toBe('Звонок\u0007');
  expect(sent()).toEqual([]);
});

it('offers emoji to the keyboard and gives the focus back', async () => {
  await userEvent.keyboard('Ура{Shift>}{Tab}{/Shift}{Enter}');
  await expect.element(page.getByRole('button', { name: '😀' })).toHaveFocus();
  await userEvent.keyboard('{ArrowDown}{ArrowRight}{Enter}{ArrowUp}{Enter}{Escape}');
  await expect.element(field()).toHaveFocus();
  await userEvent.keyboard('!');
  expect(value()).toBe('Ура😡😂!');
  await expect.element(page.getByRole('toolbar')).not.toBeInTheDocument();
});
