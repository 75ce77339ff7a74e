import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { PromptHost } from './PromptDialog';
import { closePrompt, showPrompt } from './prompt';
import { QuestionHost } from './QuestionDialog';

afterEach(() => {
  closePrompt();
  document.body.replaceChildren();
});

it('asks once, trims the answer and refuses blanks', async () => {
  const container = document.createElement('div');
  document.body.append(container);
  const root = createRoot(container);
  root.render(
    <>
      <PromptHost />
      <QuestionHost />
    </>,
  );
  const onSubmit = vi.fn();
  const dialog = page.getByRole('dialog');

  showPrompt({ title: 'Старый вопрос', onSubmit });
  showPrompt({ title: 'Имя контакта', initial: 'Анна', submitLabel: 'Сохранить', onSubmit });
  await expect.element(dialog).toHaveAccessibleName('Имя контакта');
  await userEvent.keyboard('   ');
  await expect.element(page.getByRole('button', { name: 'Сохранить' })).toBeDisabled();
  await userEvent.keyboard('{Enter}');
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.keyboard('Мама {Enter}');
  expect(onSubmit.mock.calls).toEqual([['Мама']]);
  expect(dialog.query()).toBeNull();

  showPrompt({ title: 'Изменить сообщение', initial: 'раз', multiline: true, onSubmit });
  await expect.element(dialog).toBeVisible();
  await userEvent.keyboard('{Enter}два{Escape}');
  await page.getByRole('button', { name: 'Отмена' }).last().click();
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  expect(onSubmit).toHaveBeenLastCalledWith('раз\nдва');

  showPrompt({ title: 'Ещё раз', onSubmit });
  await expect.element(dialog).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(dialog.query()).toBeNull();
  expect(onSubmit).toHaveBeenCalledTimes(2);
  root.unmount();
});
