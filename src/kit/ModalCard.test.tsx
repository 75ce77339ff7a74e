import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ModalCard } from './ModalCard';

it('keeps the focus in a dialog that another one has opened', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <ModalCard label="Звонок">
      <button type="button">Снаружи</button>
      <ModalCard label="Выбор">
        <button type="button">Первая</button>
        <button type="button">Вторая</button>
      </ModalCard>
    </ModalCard>,
  );
  await expect.element(page.getByRole('button', { name: 'Вторая' })).toBeVisible();
  page.getByRole('button', { name: 'Первая' }).element().focus();
  for (const name of ['Вторая', 'Первая']) {
    await userEvent.keyboard('{Tab}');
    expect(document.activeElement?.textContent).toBe(name);
  }
  root.unmount();
});
