import { afterEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../bridge/bridge';
import { saveFile, webSaveFile } from './save-file';

const text = new Blob(['Привет']);

afterEach(() => {
  Object.assign(globalThis, { ruredazidar: undefined });
  installSubstitutes({});
  vi.unstubAllGlobals();
});

/** Notes the download that the page offers. */
function catchDownload(): Promise<HTMLAnchorElement> {
  return new Promise((resolve) => {
    const take = (event: Event) => {
      event.preventDefault();
      resolve(event.target as HTMLAnchorElement);
    };
    document.addEventListener('click', take, { once: true });
  });
}

it('offers a download where the browser shows no dialog', async () => {
  const download = catchDownload();
  const saved = await saveFile(text, '../письмо.txt');
  expect(saved).toEqual({ ok: true, path: 'письмо.txt', bytes: 12 });
  const link = await download;
  expect(link).toMatchObject({ download: 'письмо.txt', isConnected: false });
  expect(await (await fetch(link.href)).text()).toBe('Привет');
  expect(await saveFile(new Blob(), 'a')).toEqual({ ok: false, error: 'empty data' });
});

it('writes to the place that the user picks, or nowhere', async () => {
  const folder = await navigator.storage.getDirectory();
  const handle = await folder.getFileHandle('chosen.txt', { create: true });
  const pick = vi.fn(async (_options: object) => handle);
  vi.stubGlobal('showSaveFilePicker', pick);
  const request = { dataBase64: btoa('hello'), fileName: 'a:b.txt', mime: 'text/plain' };
  expect(await webSaveFile(request)).toEqual({ ok: true, path: 'chosen.txt', bytes: 5 });
  expect(pick.mock.calls).toEqual([[{ suggestedName: 'a_b.txt' }]]);
  expect(await (await handle.getFile()).text()).toBe('hello');

  pick.mockRejectedValue(new DOMException('', 'AbortError'));
  expect(await webSaveFile(request)).toEqual({ ok: false, canceled: true });
  expect(await webSaveFile({ ...request, dataBase64: '?' })).toMatchObject({ ok: false });
});

it('hands a large file to the host in pieces, and takes a refusal back', async () => {
  let written: Uint8Array<ArrayBuffer>[] = [];
  const host = {
    platform: 'win32',
    fileSaveOpen: async (name: string) =>
      name === 'none' ? { ok: false, canceled: true } : { ok: true, id: 3 },
    async fileSaveWrite(_id: number, piece: Uint8Array<ArrayBuffer>) {
      if (written.length === 3) return { ok: false, error: 'ENOSPC' };
      written.push(piece);
      return { ok: true };
    },
    fileSaveFinish: vi.fn(async () => ({ ok: true, path: '/film', bytes: 0 })),
    fileSaveCancel: vi.fn(),
  };
  Object.assign(globalThis, { ruredazidar: host });
  installSubstitutes({});

  const film = new Blob([new Uint8Array(1_500_000).fill(1), new Uint8Array(1_500_000).fill(2)]);
  expect(await saveFile(film, 'film')).toMatchObject({ ok: true, path: '/film' });
  expect(await new Blob(written).arrayBuffer()).toEqual(await film.arrayBuffer());
  expect(Math.max(...written.map((piece) => piece.length))).toBeLessThanOrEqual(1 << 20);

  written = [new Uint8Array(), new Uint8Array()];
  expect(await saveFile(film, 'film')).toEqual({ ok: false, error: 'ENOSPC' });
  expect(host.fileSaveFinish).toHaveBeenCalledTimes(1);
  expect(host.fileSaveCancel).toHaveBeenLastCalledWith(3);
  expect(await saveFile(film, 'none')).toEqual({ ok: false, canceled: true });
});
