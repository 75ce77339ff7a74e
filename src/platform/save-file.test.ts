import { expect, it } from 'vitest';
import { saveFile } from './save-file';

it('offers the file as a download where no host can save it', async () => {
  let link: HTMLAnchorElement | null = null;
  document.addEventListener(
    'click',
    (event) => {
      event.preventDefault();
      link = event.target as HTMLAnchorElement;
    },
    { once: true },
  );
  const saved = await saveFile(new Blob(['Привет']), 'письмо.txt');
  expect(saved).toEqual({ ok: true, path: 'письмо.txt', bytes: 12 });
  expect(link).toMatchObject({ download: 'письмо.txt', isConnected: false });
  const kept = await fetch((link as unknown as HTMLAnchorElement).href);
  expect(await kept.text()).toBe('Привет');
});
