import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { applyLook, defaultLook } from '../platform/look';
import { contrastRatio, mixRgb, type Rgb } from '../platform/look-colors';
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

it('is readable in a light look, and what covers a part of it has the same ground', async () => {
  const look = defaultLook();
  look.palettes.gold.background = '#ffffff';
  applyLook(document.documentElement, look, 'off');
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(
    <ModalCard label="Вопрос">
      <p style={{ color: 'var(--paper-mute)', background: 'var(--ink-2)' }}>Тише</p>
    </ModalCard>,
  );
  await expect.element(page.getByText('Тише')).toBeVisible();
  const read = (text: string) => text.match(/\d+/g)?.map(Number) as unknown as Rgb;
  const { color, backgroundColor } = getComputedStyle(page.getByText('Тише').element());
  const card = getComputedStyle(page.getByRole('dialog').element());
  expect(card.backgroundColor).toBe(backgroundColor);
  // The rows of the settings are a little darker.
  const row = mixRgb(read(backgroundColor), read(card.color), 0.045);
  expect(contrastRatio(read(color), row)).toBeGreaterThan(4.49);
  root.unmount();
  applyLook(document.documentElement, defaultLook(), 'full');
});
