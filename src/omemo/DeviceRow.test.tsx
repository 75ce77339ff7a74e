import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { applyShellDataset } from '../platform/detect';
import { Fingerprint } from './DeviceRow';

it('shows every digit to compare on a small phone with large letters', async () => {
  await page.viewport(360, 640);
  applyShellDataset();
  const card = document.body.appendChild(document.createElement('div'));
  // What a dialog and its frames leave, for letters that are a third larger.
  card.style.width = '190px';
  const root = createRoot(card);
  root.render(<Fingerprint text={Array(8).fill('5FE752FC').join(' ')} />);
  await expect.element(page.getByRole('code')).toBeVisible();
  const { right } = card.getBoundingClientRect();
  const groups = [...card.querySelectorAll('span')];
  expect(groups.filter((group) => group.getBoundingClientRect().right > right)).toEqual([]);
  root.unmount();
  card.remove();
});
