import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { enterAccount } from '../chats/account';
import { bareJid } from '../common/jid';
import '../platform/look.css';
import { NotesScreen } from './NotesScreen';
import { accountNotes } from './notes-store';
import { trashNote } from './vault';

let stop = () => {};

beforeEach(async () => {
  await page.viewport(720, 560);
  enterAccount(bareJid(`mama${crypto.randomUUID()}@household.test`));
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  root.render(<NotesScreen />);
  stop = () => {
    root.unmount();
    element.remove();
  };
  await expect.element(button('Новая')).toBeVisible();
});
afterEach(() => stop());

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = (name: string) => page.getByLabelText(name, { exact: true });
const titles = () =>
  accountNotes()
    .store.getState()
    .vault.notes.map(({ title }) => title);

it('lets whoever makes a note write at once, and loses nothing of it to another note', async () => {
  await button('Новая').click();
  await userEvent.keyboard('Рынок по субботам');
  await button('Новая').click();
  await userEvent.keyboard('Купить хлеб');
  expect(titles()).toEqual(['Купить хлеб', 'Рынок по субботам']);

  // Another window throws the note away in the middle of a sentence.
  await field('Текст').fill('И молоко');
  const { store, change } = accountNotes();
  const { vault } = store.getState();
  change(trashNote(vault, vault.notes[0]?.id ?? '', Date.now()));
  await expect.element(page.getByText('Этой заметки больше нет')).toBeVisible();
  await userEvent.keyboard(', и сыр');
  expect(store.getState().vault.notes).toMatchObject([{ title: 'Рынок по субботам', body: '' }]);
});

it.each(['{Tab}', '{Enter}'])(
  'leads from the name to the text with %s, past no bin',
  async (key) => {
    for (const title of ['Рынок', 'Пирог', 'Дача']) {
      await button('Новая').click();
      await userEvent.keyboard(title);
    }
    await userEvent.keyboard(`${key}buy bread and milk`);
    const { notes, trash } = accountNotes().store.getState().vault;
    expect(notes[0]).toMatchObject({ title: 'Дача', body: 'buy bread and milk' });
    expect([notes.length, trash.length]).toEqual([3, 0]);
    // From the list Tab leads to the bin first.
    button('В корзину').element().focus();
    await userEvent.keyboard(' and tea'.trim());
    expect(accountNotes().store.getState().vault.trash).toEqual([]);
    await expect.element(field('Текст')).toHaveValue('buy bread and milkand tea');

    // A key that stays down, or is pressed once more, throws away one note alone.
    await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift} {Enter} ');
    expect(accountNotes().store.getState().vault.trash).toHaveLength(1);
  },
);

it('shows in a small window where the links lead', async () => {
  await button('Новая').click();
  await userEvent.keyboard('Пирог');
  await button('Новая').click();
  await userEvent.keyboard('Рынок');
  await field('Текст').fill('Вишня для [[Пирог]]');
  await button('Граф').click();
  const graph = page.getByRole('img', { name: 'Граф заметок' });
  await expect.element(graph).toBeVisible();
  expect(graph.element().querySelector('path')?.getAttribute('d')).toMatch(/^M.+L/);
  const links = () => graph.element().querySelector('path')?.getAttribute('d')?.match(/L/g);
  await field('Текст').fill('Вишня');
  await expect.poll(links).toBeNull();
  await field('Текст').fill('Сливки для [[пирог]]');
  await expect.poll(links).toHaveLength(1);
  await graph.getByText('Пирог').click();
  await expect.element(field('Название')).toHaveValue('Пирог');
});

it('finds a note by what was just written there', async () => {
  for (const title of ['Пирог', 'Рынок']) {
    await button('Новая').click();
    await userEvent.keyboard(title);
  }
  await field('Текст').fill('Вишня');
  await field('Найти заметку').fill('вишня');
  await expect.element(button('Пирог')).not.toBeInTheDocument();
  await expect.element(button('Рынок')).toBeVisible();
  await field('Текст').fill('Сливки');
  await expect.element(button('Рынок')).not.toBeInTheDocument();
});

it('marks in high contrast the open note alone', async () => {
  await cdp().send('Emulation.setEmulatedMedia', {
    features: [{ name: 'forced-colors', value: 'active' }],
  });
  await button('Новая').click();
  await userEvent.keyboard('Пирог');
  await button('Новая').click();
  await userEvent.keyboard('Рынок');
  const outline = (title: string) => getComputedStyle(button(title).element()).outlineStyle;
  await expect.element(button('Рынок')).toBeVisible();
  expect([outline('Рынок'), outline('Пирог')]).toEqual(['solid', 'none']);
  await cdp().send('Emulation.setEmulatedMedia', { features: [] });
});
