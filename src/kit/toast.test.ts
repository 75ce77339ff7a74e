/*
 * Checks toasts by what stands in the document, with fake timers in place of the waiting and
 * fading. The container outlives the toasts in it, so it is removed after each case.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installAlertToast, showToast } from './toast';

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  document.getElementById('toast-root')?.remove();
  vi.useRealTimers();
});

const texts = () => [...document.querySelectorAll('.toast-text')].map((node) => node.textContent);

it.each([
  [undefined, 'Ошибка'],
  ['  \n ', 'Ошибка'],
  [' Готово ', 'Готово'],
  [new Error('нет сети'), 'Error: нет сети'],
  ['<b>жирно</b>', '<b>жирно</b>'],
])('shows %j as %j', (value, shown) => {
  showToast(value);
  expect(texts()).toEqual([shown]);
});

it('closes by itself after 8 s unless it is sticky, and fades before it goes', async () => {
  showToast('первый');
  showToast('второй', { sticky: true });
  vi.advanceTimersByTime(7999);
  expect(texts()).toHaveLength(2);
  // At 8000 ms the toast only begins to fade; it leaves the document 220 ms later.
  vi.advanceTimersByTime(1);
  expect(document.querySelector('.toast.out .toast-text')?.textContent).toBe('первый');
  vi.advanceTimersByTime(220);
  expect(texts()).toEqual(['второй']);
  vi.advanceTimersByTime(60_000);
  // React may draw the close button later than the toast appears, so the test waits for it. The
  // second click falls into the fade and must do no harm.
  const close = await vi.waitUntil(() => document.querySelector<HTMLElement>('.toast button'));
  close.click();
  close.click();
  vi.advanceTimersByTime(220);
  expect(texts()).toEqual([]);
});

it('keeps the last four, and opens a new place when the page has dropped the old one', () => {
  showToast('1', { sticky: true });
  for (const text of ['2', '3', '4', '5']) showToast(text);
  // Being sticky protects from the timer, not from the limit: the oldest goes first.
  expect(texts()).toEqual(['2', '3', '4', '5']);
  document.getElementById('toast-root')?.remove();
  showToast('6');
  expect(texts()).toEqual(['6']);
});

it('leaves no older finding beside a newer one', () => {
  showToast('всё сходится', { sticky: true, topic: 'diagnosis' });
  showToast('Скопировано');
  showToast('нет связи', { sticky: true, topic: 'diagnosis' });
  // A toast without a topic is left where it is.
  expect(texts()).toEqual(['Скопировано', 'нет связи']);
});

it('turns a blocking alert into a toast', () => {
  const blocking = window.alert;
  installAlertToast();
  window.alert('Сеть подвела');
  expect(texts()).toEqual(['Сеть подвела']);
  // Installing replaces the alert of the whole window, so the old one is put back by hand.
  window.alert = blocking;
});
