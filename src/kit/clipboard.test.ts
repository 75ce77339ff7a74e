import { afterEach, expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { copyText } from './clipboard';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

const lastToast = () => document.querySelector('.toast:last-child .toast-text')?.textContent;

it('copies through a selection when the clipboard refuses, and gives the focus back', async () => {
  vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValue(new Error('not focused'));
  const command = vi.spyOn(document, 'execCommand');
  let copied = '';
  document.addEventListener('copy', () => {
    copied = (document.activeElement as HTMLTextAreaElement).value;
  });
  const button = document.createElement('button');
  button.textContent = 'Копировать';
  let answer: Promise<boolean> | undefined;
  button.addEventListener('click', () => {
    answer = copyText('первая\nвторая', 'Ссылка скопирована');
  });
  document.body.append(button);
  await userEvent.click(button);

  expect(await answer).toBe(true);
  expect(copied).toBe('первая\nвторая');
  expect(lastToast()).toBe('Ссылка скопирована');
  expect(document.activeElement).toBe(button);

  command.mockReturnValue(false);
  expect(await copyText('x')).toBe(false);
  expect(lastToast()).toBe('Не вышло скопировать – выделите текст вручную');
  expect(document.querySelector('textarea')).toBeNull();
});
