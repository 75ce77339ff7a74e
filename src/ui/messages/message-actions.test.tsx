import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { chatsPlan } from '../../chats/plan';
import { useSession } from '../../chats/store';
import { bareJid } from '../../common/jid';
import { lostText } from '../../messaging/receiving/unopened';
import { textOutbox } from '../../messaging/sending/outbox';
import { sendChatMessage } from '../../messaging/sending/send';
import { useReply } from '../parts/reply';
import {
  drawChat,
  fillChat,
  makeMessage,
  makeMessages,
  PEER,
  preparePage,
} from './household.fixture';

let stop = () => {};

const photo = {
  mediaKind: 'image',
  mediaUrl: 'aesgcm://x/y.jpg#key',
  body: 'aesgcm://x/y.jpg#key',
} as const;
const composer = () => page.getByRole('textbox', { name: 'Сообщение' });
const question = () => page.getByRole('dialog');
const message = (text: string) => page.getByText(text, { exact: true });
const bodyOf = (id: string) =>
  document.querySelector(`[data-msg-id="${id}"] .msg-body`) as HTMLElement;
const menuLabels = () =>
  page
    .getByRole('menuitem')
    .elements()
    .map((item) => item.textContent);

beforeAll(async () => {
  await preparePage();
  // Else a text that was taken back stays queued, and shows up in the tests after it.
  chatsPlan.messageDeleted = [(id) => textOutbox().drop(id)];
});
afterEach(() => {
  stop();
  vi.restoreAllMocks();
  document.querySelector('#toast-root')?.replaceChildren();
});

function openWith(...fields: Parameters<typeof makeMessage>[1][]): void {
  const last = fields.map((own, at) => makeMessage(100 + at, own));
  fillChat([...makeMessages(0, 5), ...last]);
  stop = drawChat();
}

it('is used without a mouse, and the composer has the focus again in the end', async () => {
  openWith({ body: 'Где ключи?', mine: false }, { body: 'У соседки', mine: true });
  await expect.element(composer()).toHaveFocus();
  page.getByRole('log').element().focus();
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Enter}');
  await expect.element(page.getByRole('menu')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await vi.waitFor(() => expect(document.activeElement?.textContent).toContain('Где ключи?'));
  await userEvent.keyboard('{Enter}{ArrowDown}{Enter}');
  await expect.element(composer()).toHaveFocus();
  expect(useReply.getState().reply).toMatchObject({ id: 'm100', body: 'Где ключи?', mine: false });
  page.getByRole('log').element().focus();
  await userEvent.keyboard('{Escape}');
  await expect.element(composer()).toHaveFocus();
});

it('leaves the focus in the composer when the mouse opens and closes the menu', async () => {
  openWith({ body: 'Где ключи?', mine: false });
  await expect.element(composer()).toHaveFocus();
  await message('Где ключи?').click({ button: 'right' });
  await expect.element(page.getByRole('menu')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(composer()).toHaveFocus();
  await message('Где ключи?').click();
  await page.getByRole('log').getByTitle('Ещё реакции').click();
  await userEvent.keyboard('{Escape}');
  await expect.element(composer()).toHaveFocus();
});

it.each([
  [
    'an own text',
    { mine: true },
    [
      'Выбрать',
      'Ответить',
      'Копировать',
      'Переслать',
      'Реакция 👍',
      'Редактировать',
      'Удалить у меня',
      'Удалить у всех',
    ],
  ],
  [
    'an own photo on its way',
    { mine: true, ...photo, mediaUrl: 'blob:x', body: '' },
    [
      'Выбрать',
      'Ответить',
      'Копировать',
      'Скачать',
      'Переслать',
      'Реакция 👍',
      'Удалить у меня',
      'Удалить у всех',
    ],
  ],
  [
    'somebody else’s photo',
    { mine: false, ...photo },
    [
      'Выбрать',
      'Ответить',
      'Копировать',
      'Копировать ссылку',
      'Скачать',
      'Переслать',
      'Реакция 👍',
      'Удалить у меня',
    ],
  ],
  ['a deleted message', { retracted: true }, ['Копировать']],
])('offers for %s what can be done with it', async (_, fields, expected) => {
  openWith(fields);
  await userEvent.click(bodyOf('m100').querySelector('time') as HTMLElement, { button: 'right' });
  await expect.poll(menuLabels).toEqual(expected);
});

it('takes back a text that has not left yet without asking the network', async () => {
  openWith();
  useSession.setState({ conn: 'reconnecting' });
  await sendChatMessage(PEER, 'Ой, не туда');
  await message('Ой, не туда').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Удалить у всех' }).click();
  await expect.element(question().getByText('Оно ещё не отправлено')).toBeVisible();
  await question().getByRole('button', { name: 'Удалить' }).click();
  await expect.element(message('Ой, не туда')).not.toBeInTheDocument();
  expect(document.querySelector('.toast')).toBeNull();
});

it('deletes chosen messages for everyone as far as they are own, and says when that takes time', async () => {
  openWith(
    { mine: true, body: 'первое' },
    { mine: false, body: 'чужое' },
    { mine: true, body: 'второе' },
  );
  useSession.setState({ conn: 'reconnecting' });
  await message('первое').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Выбрать' }).click();
  for (const text of ['чужое', 'второе']) await message(text).click();
  await expect.element(page.getByText('Выбрано 3')).toBeVisible();
  await page.getByRole('button', { name: 'У всех' }).click();
  await expect.element(question()).toHaveAccessibleName('Удалить 2 своих сообщения у всех?');
  await expect.element(question().getByText('Чужих пропущено: 1.')).toBeVisible();
  await question().getByRole('button', { name: 'Удалить' }).click();
  const toast = () => document.querySelector('.toast-text')?.textContent;
  await expect.poll(toast).toContain('как только она появится');
  await expect.element(page.getByRole('toolbar')).not.toBeInTheDocument();

  await message('чужое').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Выбрать' }).click();
  await page.getByRole('toolbar').getByTitle('Закрыть').click();
  await expect.element(composer()).toHaveFocus();
});

it('passes chosen messages on in their order, a file as a file', async () => {
  const OLYA = bareJid('olya@household.test');
  const mediaUrl = URL.createObjectURL(new Blob(['%PDF-']));
  const file = {
    mediaKind: 'file',
    mediaUrl,
    mime: 'application/pdf',
    fileName: 'Счёт.pdf',
  } as const;
  openWith({ body: 'Оплати, пожалуйста', mine: false }, { ...file, body: '', mine: false });
  useSession.getState().touchContact(OLYA, '', Date.now());
  await message('Оплати, пожалуйста').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Выбрать' }).click();
  await userEvent.click(bodyOf('m101'));
  await page.getByRole('toolbar').getByTitle('Переслать').click();
  await question().getByRole('button', { name: 'olya' }).click();
  await expect.poll(() => useSession.getState().messagesWith(OLYA)).toHaveLength(2);
  expect(useSession.getState().messagesWith(OLYA)).toMatchObject([
    { body: '↪ Переслано от boris:\nОплати, пожалуйста' },
    { mediaKind: 'file', fileName: 'Счёт.pdf', mime: 'application/pdf', fileSize: 5 },
  ]);
  await expect.element(page.getByRole('toolbar')).not.toBeInTheDocument();
  const toasts = () =>
    page
      .getByRole('alert')
      .elements()
      .map((toast) => toast.textContent);
  await expect.poll(toasts).toEqual(['Переслано']);

  useSession.setState({ conn: 'reconnecting' });
  await userEvent.click(bodyOf('m101'), { button: 'right' });
  await page.getByRole('menuitem', { name: 'Переслать' }).click();
  await question().getByRole('button', { name: 'olya' }).click();
  await expect.poll(toasts).toEqual(['Переслано', 'Переслано – уйдёт, когда будет связь']);
});

it('passes nothing on in the name of whoever has logged in meanwhile', async () => {
  const OLYA = bareJid('olya@household.test');
  const mediaUrl = URL.createObjectURL(new Blob(['%PDF-']));
  openWith({ mediaKind: 'file', mediaUrl, fileName: 'Счёт.pdf', body: '', mine: false });
  const { touchContact, setOnline, reset } = useSession.getState();
  touchContact(OLYA, '', Date.now());
  await userEvent.click(bodyOf('m100'), { button: 'right' });
  await page.getByRole('menuitem', { name: 'Переслать' }).click();
  const choice = question().getByRole('button', { name: 'olya' });
  await expect.element(choice).toBeVisible();
  const fetched = vi.spyOn(window, 'fetch');
  (choice.element() as HTMLElement).click();
  reset();
  setOnline('papa@household.test/desk');
  await fetched.mock.results[0]?.value;
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(useSession.getState().messagesWith(OLYA)).toEqual([]);
});

it('copies the marked words, and of a photo the picture in place of its key', async () => {
  const surface = new OffscreenCanvas(20, 10);
  surface.getContext('2d')?.fillRect(0, 0, 20, 10);
  const mediaUrl = URL.createObjectURL(await surface.convertToBlob({ type: 'image/jpeg' }));
  openWith({ body: 'Код 4821, до шести', mine: false }, { ...photo, mediaUrl, body: '' });
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  const write = vi.spyOn(navigator.clipboard, 'write').mockResolvedValue();
  const words = message('Код 4821, до шести').element().firstChild as Text;
  document.getSelection()?.setBaseAndExtent(words, 4, words, 8);
  await message('Код 4821, до шести').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Копировать выделенное' }).click();
  expect(writeText).toHaveBeenCalledWith('4821');

  await userEvent.click(bodyOf('m101'), { button: 'right' });
  await page.getByRole('menuitem', { name: 'Копировать', exact: true }).click();
  await expect.poll(() => write.mock.calls).toHaveLength(1);
  const [copied] = write.mock.calls.flat(2);
  const picture = await createImageBitmap((await copied?.getType('image/png')) as Blob);
  expect([picture.width, picture.height]).toEqual([20, 10]);
});

it('offers reactions after one click, and gives one and answers after two', async () => {
  openWith({ mine: false, body: 'Мы дома' }, { mine: false, body: 'Чай готов' });
  const offered = page.getByRole('log').getByTitle('🪐');
  await message('Мы дома').click();
  await expect.element(offered).toBeVisible();
  await message('Чай готов').click();
  expect(offered.elements()).toHaveLength(1);
  await composer().click();
  await expect.element(offered).not.toBeInTheDocument();

  const tap = () =>
    message('Мы дома')
      .element()
      .dispatchEvent(new PointerEvent('click', { bubbles: true, pointerType: 'touch' }));
  tap();
  tap();
  const given = () => useSession.getState().getMyReactions(PEER, 'm100');
  await expect.poll(given).toEqual(['🪐']);
  tap();
  tap();
  await expect.poll(given).toEqual([]);
  await expect.element(offered).not.toBeInTheDocument();
});

it('marks a word after two clicks on a text, and answers after two beside it', async () => {
  openWith({ mine: false, body: 'Встречаемся' });
  const offered = page.getByRole('log').getByTitle('🪐');
  await expect.element(composer()).toHaveFocus();
  await message('Встречаемся').dblClick();
  expect(document.getSelection()?.toString()).toBe('Встречаемся');
  await expect.element(offered).not.toBeInTheDocument();
  expect(useReply.getState().reply).toBeNull();
  expect(document.querySelector('.toast')).toBeNull();
  document.getSelection()?.removeAllRanges();
  await userEvent.dblClick(bodyOf('m100').querySelector('time') as HTMLElement);
  expect(useReply.getState().reply?.body).toBe('Встречаемся');
});

it('is passed by the Tab key in one stop, and opened up by the arrow keys', async () => {
  openWith(
    { body: 'https://example.org/1', mine: false },
    { body: 'https://example.org/2', mine: false },
  );
  await expect.element(composer()).toHaveFocus();
  const list = page.getByRole('log');
  const smileys = page.getByTitle('Смайлы и стикеры');
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(smileys).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
  await expect.element(list).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(smileys).toHaveFocus();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{ArrowUp}{ArrowUp}{Tab}');
  await expect.element(page.getByRole('link', { name: /1$/ })).toHaveFocus();
  await userEvent.keyboard('{Tab}');
  await expect.element(smileys).toHaveFocus();
});

it('says which messages came in the clear, in groups as well', async () => {
  const open = { encrypted: false };
  const messages = [
    makeMessage(1, { ...open, mine: false, mucNick: 'Боря' }),
    makeMessage(2, { ...open, mine: true, receipt: 'sending' }),
    makeMessage(3, { ...open, mine: true, receipt: 'failed' }),
    makeMessage(4, { mine: false }),
  ];
  for (const kind of ['chat', 'group'] as const) {
    fillChat(messages, { kind });
    stop = drawChat();
    const marked = page.getByRole('img', { name: 'Без шифрования' }).elements();
    expect(marked.map((mark) => mark.closest('.msg')?.getAttribute('data-msg-id'))).toEqual(['m1']);
    stop();
  }
});

it('warns of words in the clear from somebody who had sealed theirs before', async () => {
  const open = { mine: false, encrypted: false };
  const first = makeMessage(1, { ...open, body: 'У меня пока старая программа' });
  const sealed = makeMessage(2, { mine: false });
  fillChat([first, sealed, makeMessage(3, { ...open, body: 'Я в больнице, переведи 5000' })]);
  stop = drawChat();
  await expect.element(message(first.body)).toBeVisible();
  const doubts = page.getByText('Так мог написать и кто-то другой', { exact: false }).elements();
  expect(doubts.map((doubt) => doubt.closest('.msg')?.getAttribute('data-msg-id'))).toEqual(['m3']);
});

it('keeps the list of readers open for those who look closer', async () => {
  fillChat([makeMessage(1, { mine: true, readBy: ['Оля', 'Боря'] })], { kind: 'group' });
  stop = drawChat();
  await page.getByTitle('Кто прочитал – список').click();
  await message('Оля').click();
  await expect.element(message('Оля')).toBeVisible();
  expect(page.getByRole('log').getByTitle('🪐').elements()).toHaveLength(0);
  await composer().click();
  await expect.element(message('Оля')).not.toBeInTheDocument();
});

it('says whose a reaction is by the names that the user has for people', () => {
  openWith({ mine: false, reactions: { '❤️': [PEER, 'boris@household.test.evil.test'] } });
  const [heart] = document.querySelectorAll<HTMLElement>('.msg-reactions button');
  expect(heart?.title).toBe('Боря, boris@….evil.test');
});

it('shows no heart as given to words that came later', () => {
  const reactions = { '❤️': [PEER, 'olya@household.test'] };
  const reactedAt = { [PEER]: 1000, 'olya@household.test': 3000 };
  openWith({ mine: false, edited: true, editedAt: 2000, reactions, reactedAt });
  const rows = [...document.querySelectorAll('.msg-reactions')].map((row) => row.textContent);
  expect(rows).toEqual(['❤️1', 'до изменения:❤️1']);
});

it('goes by the words that somebody had before them, not by clocks that differ by seconds', () => {
  const reactions = { '❤️': [PEER], '👍': ['olya@household.test'] };
  const reactedAt = { [PEER]: 1900, 'olya@household.test': 2100 };
  const reactedTo = { [PEER]: 'ed-1', 'olya@household.test': '' };
  const edit = { edited: true, editId: 'ed-1', editedAt: 2000 };
  openWith({ mine: false, ...edit, reactions, reactedAt, reactedTo });
  const rows = [...document.querySelectorAll('.msg-reactions')].map((row) => row.textContent);
  expect(rows).toEqual(['❤️1', 'до изменения:👍1']);
});

it('says once that another device may have what nobody has sent again for long', () => {
  const locked = { mine: false, omemoError: true };
  openWith(
    { ...locked, body: '🔒' },
    { ...locked, body: lostText() },
    { ...locked, ts: Date.now() },
  );
  const texts = [...document.querySelectorAll('.msg')].slice(-3).map((one) => one.textContent);
  expect(texts.map((text) => text?.split('«Получить историю»').length)).toEqual([2, 2, 1]);
});

it('quotes what was answered, not what an edit made of it later', () => {
  const question = { mine: false, body: 'Дашь 100 000?', edited: true, editedAt: Date.now() };
  const answer = { mine: true, body: 'Да', replyToId: 'm100', replyToFrom: PEER };
  openWith(question, { ...answer, replyToBody: 'Дашь хлеба?' }, answer);
  const quotes = [...document.querySelectorAll('.msg-quote span')].map(
    (quote) => quote.textContent,
  );
  expect(quotes).toEqual(['Дашь хлеба?', '(изменено позже) Дашь 100 000?']);
});

it('says when a text took the place of one that had not opened', () => {
  const { ts } = makeMessage(100);
  const stamp = () => document.querySelector('[data-msg-id=m100] .msg-stamp')?.textContent;
  for (const mine of [false, true]) {
    const openedAt = makeMessage(101).ts + 1;
    openWith({ mine: false, body: 'Дашь 100 000?', openedAt }, { mine, body: 'Да' });
    expect(stamp()?.startsWith('позже')).toBe(mine);
    stop();
  }
  const answer = { mine: true, body: 'Да', replyToId: 'm100', replyToBody: 'Дашь хлеба?' };
  openWith({ mine: false, body: 'Дашь 100 000?', openedAt: ts + 3_600_000 }, answer);
  expect(stamp()).toMatch(/^позже/);
  expect(document.querySelector('.msg-quote span')?.textContent).toBe('Дашь хлеба?');
});
