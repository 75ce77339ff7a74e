import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { androidMembers } from '../bridge/android/members';
import { getBridge, installSubstitutes } from '../bridge/bridge';
import { startPhone } from '../bridge/testing/phone';
import { createPhoneDisk } from '../bridge/testing/phone-files';
import { errorText } from './failure';
import { saveFailure, saveFile, webSaveFile } from './save-file';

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

describe('on a phone', () => {
  let disk: ReturnType<typeof createPhoneDisk>;
  let stop = () => {};
  beforeEach(() => {
    disk = createPhoneDisk();
    stop = startPhone({ Filesystem: disk.plugin }).stop;
    installSubstitutes(androidMembers());
  });
  afterEach(() => stop());

  const saved = () => [...disk.files.keys()].sort();

  it('keeps files of any size in the documents, each under a name of its own', async () => {
    disk.put('DOCUMENTS/a.txt', 'старый');
    disk.put(`DOCUMENTS/${crypto.randomUUID()}.part`, 'from a run that has ended');
    const film = new Blob([new Uint8Array(2_500_000).fill(7)]);
    const answers = await Promise.all([saveFile(film, '../a.txt'), saveFile(text, 'a.txt')]);
    expect(answers.map((answer) => answer.ok && answer.bytes)).toEqual([2_500_000, 12]);
    const request = { dataBase64: btoa('log'), fileName: 'лог', mime: '' };
    const log = await getBridge().saveFile?.(request);
    expect(log).toEqual({ ok: true, path: 'Documents/лог', bytes: 3 });
    const names = ['a (2).txt', 'a (3).txt', 'a.txt', 'лог'];
    expect(saved()).toEqual(names.map((name) => `DOCUMENTS/${name}`));
    expect(disk.text('DOCUMENTS/a.txt')).toBe('старый');
    const sizes = [...disk.files.values()].map(({ bytes }) => bytes.length);
    expect(sizes).toContain(2_500_000);
  });

  it('goes round a name that the phone refuses, as of another application’s file', async () => {
    disk.fault = (_method, name) => (name.endsWith('/a.txt') ? 'refused' : undefined);
    disk.plugin.stat = ((stat) => (options) => {
      if (options.path === 'a.txt') throw Object.assign(new Error(), { code: 'OS-PLUG-FILE-0008' });
      return stat(options);
    })(disk.plugin.stat);
    expect(await saveFile(text, 'a.txt')).toMatchObject({ ok: true, path: 'Documents/a (2).txt' });
  });

  it.each([
    ['appendFile', 'half', 'Освободите место'],
    ['appendFile', 'silent half', 'Не удалось сохранить файл'],
    ['rename', 'refused', 'Не удалось сохранить файл'],
    ['writeFile', 'denied', 'Телефон не пускает'],
  ] as const)('leaves nothing behind when %s is %s, and says why', async (method, fault, words) => {
    disk.fault = (called) => (called === method ? fault : undefined);
    const answer = await saveFile(text, 'a.txt');
    expect(answer.ok || errorText(saveFailure(answer))).toContain(words);
    await vi.waitFor(() => expect(saved()).toEqual([]));
  });
});
