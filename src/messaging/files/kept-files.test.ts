import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { useSession } from '../../chats/store';
import { bytesToBase64 } from '../../common/bytes';
import { bareJid } from '../../common/jid';
import { browserKeptFiles } from '../../platform/kept-files';
import { startSecureFileServer, type TestFileServer } from '../../platform/testing/servers';
import { openMediaFile, revokeAllMediaUrls } from './decrypt-media';
import { forgetKeptFiles, keepSentFile, keptFilesSettled } from './kept-files';
import { isGoneFile } from './media-errors';
import { sealFileForUpload } from './seal-file';

const PAPA = bareJid('papa@household.test');
const BABA = bareJid('baba@household.test');
const MEGABYTE = 1024 * 1024;

const store = browserKeptFiles();
let server: TestFileServer | null = null;

beforeEach(() => {
  installSubstitutes(store);
  logIn(crypto.randomUUID());
});
afterEach(async () => {
  installSubstitutes({});
  await server?.stop();
  server = null;
});

function logIn(user: string): void {
  useSession.getState().reset();
  useSession.getState().setOnline(`${user}@household.test/desk`);
}

async function seal(bytes: number) {
  const { uploadBlob, finish } = await sealFileForUpload(new Blob([new Uint32Array(bytes / 4)]));
  const base64 = bytesToBase64(new Uint8Array(await uploadBlob.arrayBuffer()));
  return { uploadBlob, finish, answer: { base64, hasRanges: true } };
}

/** Looks at a file as after a restart. Gives its size, or why it can't be seen. */
async function look(link: string, chat = PAPA, options = {}): Promise<unknown> {
  await keptFilesSettled();
  revokeAllMediaUrls();
  return openMediaFile(link, '', { chat, ...options }).then(
    ({ size }) => size,
    (error: unknown) => (isGoneFile(error) ? 'gone' : (error as Error).name),
  );
}

it('has what was sent or opened here when the server has dropped it', async () => {
  const [photo, film] = [await seal(40_000), await seal(3 * MEGABYTE)];
  server = await startSecureFileServer({ '/photo': photo.answer });
  const photoLink = photo.finish(`${server.url}/photo`);
  const filmLink = film.finish(`${server.url}/film`);
  expect(await look(photoLink)).toBe(40_000);
  keepSentFile(PAPA, filmLink, film.uploadBlob);
  await server.stop();
  server = await startSecureFileServer({});
  expect([await look(photoLink), await look(filmLink)]).toEqual([40_000, 3 * MEGABYTE]);
  expect(await look(filmLink, PAPA, { maxBytes: MEGABYTE })).toBe('UnaskedMediaError');
  expect(await server.connections()).toBe(0);

  // Neither in another chat nor for another account.
  expect(await look(photoLink, BABA)).not.toBe(40_000);
  logIn('baba');
  expect(await look(photoLink, PAPA)).not.toBe(40_000);
});

it('goes on with a film where the line broke, also after a restart', async () => {
  const film = await seal(5 * MEGABYTE);
  const answer = { ...film.answer, endsAt: 4 * MEGABYTE };
  server = await startSecureFileServer({ '/film': answer });
  const link = film.finish(`${server.url}/film`);
  expect(await look(link)).toBe('MediaFetchError');
  const fetched = vi.spyOn(globalThis, 'fetch');
  expect(await look(link)).toBe(5 * MEGABYTE);
  const [, init] = fetched.mock.calls[0] ?? [];
  expect(new Headers(init?.headers).get('range')).toMatch(/^bytes=[1-9]\d{6}-$/);
});

it('takes nothing damaged for the file, and fetches it again', async () => {
  const film = await seal(2 * MEGABYTE);
  server = await startSecureFileServer({ '/film': film.answer });
  const link = film.finish(`${server.url}/film`);
  expect(await look(link)).toBe(2 * MEGABYTE);
  await keptFilesSettled();
  const account = useSession.getState().jid ?? '';
  const pieces = async () => {
    const answer = await store.keptList(account);
    return answer.ok ? answer.pieces.map(({ name }) => name) : [];
  };
  for (const damage of ['1', 'end']) {
    const name = (await pieces()).find((piece) => piece.endsWith(`.${damage}`)) ?? '';
    // A crash has cost what was written last.
    await store.keptWrite(account, name, new Uint8Array(0));
    expect(await look(link)).toBe(2 * MEGABYTE);
  }
  await store.keptDelete(account, [(await pieces()).find((piece) => piece.endsWith('.end')) ?? '']);
  expect(await look(link)).toBe(2 * MEGABYTE);

  // Also where the disk deletes nothing.
  installSubstitutes({ ...store, keptDelete: async () => ({ ok: false, error: 'busy' }) });
  await keptFilesSettled();
  const first = (await pieces()).find((piece) => piece.endsWith('.0')) ?? '';
  await store.keptWrite(account, first, new Uint8Array(9));
  expect(await look(link)).toBe(2 * MEGABYTE);
});

it('lets files go with their message and their chat', async () => {
  const photos = await Promise.all([1, 2, 3].map(() => seal(4_000)));
  server = await startSecureFileServer({});
  const { url } = server;
  const [first = '', second = '', third = ''] = photos.map(({ finish, uploadBlob }, at) => {
    const link = finish(`${url}/${at}`);
    keepSentFile(at === 2 ? BABA : PAPA, link, uploadBlob);
    return link;
  });
  await keptFilesSettled();
  await forgetKeptFiles(PAPA, first);
  expect([await look(first), await look(second)]).toEqual(['gone', 4_000]);
  await forgetKeptFiles(PAPA);
  expect([await look(second), await look(third, BABA)]).toEqual(['gone', 4_000]);
});

it('makes room by dropping what was used longest ago in the fullest chat', async () => {
  const now = vi.spyOn(Date, 'now');
  // The browser gives the page little.
  const quota = 4 * MEGABYTE;
  vi.spyOn(navigator.storage, 'estimate').mockResolvedValue({ quota });
  server = await startSecureFileServer({});
  const { url } = server;
  const links: string[] = [];
  now.mockReturnValue(1_600_000_000_000);
  const oldest = await seal(4_000);
  const oldestLink = oldest.finish(`${url}/oldest`);
  keepSentFile(BABA, oldestLink, oldest.uploadBlob);
  await keptFilesSettled();
  for (const at of [0, 1, 2]) {
    const { finish, uploadBlob } = await seal(700_000);
    const link = finish(`${url}/${at}`);
    links.push(link);
    now.mockReturnValue(1_700_000_000_000 + at * 60_000);
    keepSentFile(PAPA, link, uploadBlob);
    await keptFilesSettled();
    if (at === 1) {
      now.mockReturnValue(1_700_000_090_000);
      expect(await look(links[0] ?? '')).toBe(700_000);
    }
  }
  now.mockRestore();
  const seen: unknown[] = [];
  for (const link of links) seen.push(await look(link));
  expect(seen).toEqual([700_000, 'gone', 700_000]);
  expect(await look(oldestLink, BABA)).toBe(4_000);
});
