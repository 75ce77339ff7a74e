import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { cabinName } from '../../cabins/directory/names';
import { chatName } from '../../chats/chat-name';
import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { offerBack } from '../../kit/back-stack';
import { closePrompt, usePrompt } from '../../kit/prompt';
import { ShellOverlays } from '../shell/ShellOverlays';
import { ChatList } from './ChatList';
import { chatMenuItems } from './chat-menu';

// An account of its own: what is deleted here stays deleted for whoever shares the browser.
const ME = bareJid('lena@household.test');
const PAPA = bareJid('papa@household.test');
const ROOM = bareJid('family@groups.household.test');
const CABIN = bareJid('music-1@groups.household.test');

let root: Root;

beforeEach(() => {
  useSession.getState().setOnline(`${ME}/desk`);
  useSession.getState().setContacts([
    { jid: ME, name: '' },
    { jid: PAPA, name: 'Папа' },
    { jid: ROOM, name: 'Семья', kind: 'group' },
    { jid: CABIN, name: 'Каюта', kind: 'group' },
  ]);
  root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <>
      <ChatList />
      <ShellOverlays />
    </>,
  );
});

afterEach(() => {
  root.unmount();
  useSession.getState().reset();
  useChatPrefs.setState({ byJid: {}, folders: [] });
  document.body.replaceChildren();
});

const chat = (name: string) => page.getByRole('button', { name });
const choose = (name: string) => page.getByRole('menuitem', { name }).click();

it('offers for each chat what can be done with it', () => {
  const ids = (jid: BareJid) => chatMenuItems(jid, { x: 0, y: 0 }).map(({ id }) => id);
  expect(ids(PAPA)).toContain('delete');
  expect(ids(ME)).not.toContain('delete');
  expect(ids(ROOM)).not.toContain('share-contact');
  expect(ids(CABIN)).not.toContain('archive');
});

it('renames a cabin together with its chat', async () => {
  const items = chatMenuItems(CABIN, { x: 0, y: 0 });
  items.find(({ id }) => id === 'rename')?.onClick();
  usePrompt.getState().request?.onSubmit('Кухня');
  closePrompt();
  await expect.poll(() => chatName(CABIN)).toBe('Кухня');
  expect(cabinName(CABIN)).toBe('Кухня');
});

it('puts a chat into a new folder, shows it there, and all chats when the folder is gone', async () => {
  await expect.element(chat('Каюта')).not.toBeInTheDocument();
  await chat('Папа').click({ button: 'right' });
  await choose('В папку…');
  await choose('Новая папка…');
  await userEvent.keyboard(' Родные {Enter}');
  await page.getByRole('tab', { name: 'Родные' }).click();
  await expect.element(chat('Папа')).toBeVisible();
  await expect.element(chat('Семья')).not.toBeInTheDocument();

  await page.getByRole('tab', { name: 'Родные' }).click({ button: 'right' });
  await choose('Удалить папку (чаты останутся)');
  await expect.element(chat('Семья')).toBeVisible();
});

it('shows the name of the chosen folder whole, also where the row of folders fades out', async () => {
  const long = 'Соседи по подъезду и двору';
  const names = ['Семья', 'Дача', 'Работа', 'Школа', 'Врачи', long, 'Спорт', 'Музыка', 'Кино'];
  for (const name of [...names, 'Поездки', 'Рецепты']) useChatPrefs.getState().createFolder(name);
  const fadesAt = () => page.getByRole('tablist').element().getBoundingClientRect().right - 72;
  for (const name of names) {
    const chip = page.getByRole('tab', { name });
    await expect.element(chip).toBeInTheDocument();
    (chip.element() as HTMLElement).click();
    expect(chip.element().getBoundingClientRect().right, name).toBeLessThan(fadesAt() + 1);
    expect(chip.element().scrollWidth, name).toBe(chip.element().clientWidth);
  }
});

it('keeps archived chats apart until they are taken back', async () => {
  await chat('Папа').click({ button: 'right' });
  await choose('В архив');
  await expect.element(chat('Папа')).not.toBeInTheDocument();
  await chat('Меню').click();
  await choose('Поиск контактов');
  await chat('Меню').click();
  await choose('Архив');
  await expect.element(page.getByLabelText('адрес')).not.toBeInTheDocument();
  await expect.element(chat('Папа')).toBeVisible();
  await page.getByRole('searchbox').fill('дом');
  await expect.element(chat('Папа')).not.toBeInTheDocument();
  expect(offerBack()).toBe(true);
  await expect.element(chat('Папа')).toBeVisible();
  expect(offerBack()).toBe(true);
  await expect.element(chat('Папа')).not.toBeInTheDocument();
  expect(offerBack()).toBe(false);
  await chat('Меню').click();
  await choose('Архив');
  await expect.element(chat('Папа')).toBeVisible();
  await chat('Выход').click();
  await expect.element(chat('Папа')).not.toBeInTheDocument();
});

it('deletes the chat that it was asked about, wherever the user has gone since', async () => {
  await chat('Папа').click({ button: 'right' });
  await choose('Удалить чат');
  await expect.element(page.getByLabelText('И убрать из контактов')).toBeChecked();
  useSession.getState().setActive(ROOM);
  await page.getByRole('button', { name: 'Удалить' }).click();
  const left = useSession.getState().contacts.map(({ jid }) => jid);
  expect(left).toContain(ROOM);
  expect(left).not.toContain(PAPA);
});

it('redraws only the chat that a message came to', async () => {
  const drawn: string[] = [];
  const people = ['Анна', 'Борис', 'Вера'].map((name, index) => ({
    jid: bareJid(`person${index}@household.test`),
    name,
    // Nothing but a row's drawing reads the preview.
    get lastPreview() {
      drawn.push(name);
      return 'Привет';
    },
  }));
  useSession.setState({ contacts: [{ jid: ME, name: 'Избранное' }, ...people] });
  await expect.element(chat('Вера')).toBeVisible();
  drawn.length = 0;
  useSession.getState().touchContact(bareJid('person2@household.test'), 'Купи хлеб', Date.now());
  await expect.element(chat('Вера')).toHaveTextContent('Купи хлеб');
  expect(document.querySelectorAll('.chat-row')[1]).toBe(chat('Вера').element());
  expect(drawn.filter((name) => name !== 'Вера')).toEqual([]);
});

it('leaves the chats in sight, however many ask to be contacts', async () => {
  for (const name of ['a', 'b', 'c', 'd'])
    useSession.getState().addSubRequest(bareJid(`${name}@evil.test`));
  const requests = page.getByText('хочет добавить вас в контакты');
  await expect.poll(() => requests.elements()).toHaveLength(2);
  await page.getByRole('button', { name: 'Ещё запросы: 2' }).click();
  await expect.poll(() => requests.elements()).toHaveLength(4);
});
