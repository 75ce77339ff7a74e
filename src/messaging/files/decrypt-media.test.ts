import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { useSession } from '../../chats/store';
import { bytesToHex } from '../../common/bytes';
import { type BareJid, bareJid } from '../../common/jid';
import { getProcess } from '../../platform/process-journal';
import { useSettings } from '../../platform/settings';
import {
  startFileServer,
  startSecureFileServer,
  type TestFileServer,
} from '../../platform/testing/servers';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { householdAccounts, sharedServer } from '../../session/testing';
import {
  decryptMediaToUrl,
  hasDecryptedMedia,
  mediaJournalId,
  openMediaFile,
  revokeAllMediaUrls,
} from './decrypt-media';
import { classifyMediaError, mediaRetryDelay } from './media-errors';
import { addOpenedMedia, holdMedia } from './opened-media';
import { sealFileForUpload } from './seal-file';
import { staysOnItsServer } from './streamed-link';
import { uploadFile } from './upload';

const MEGABYTE = 1024 * 1024;

let files: TestFileServer | null = null;

beforeAll(async () => {
  const { mama } = await householdAccounts();
  // Only a server without encryption may have its files lie so, too.
  const { plainWsUrl } = await sharedServer();
  useSettings.setState({ xmppWsUrl: plainWsUrl });
  await connectXmpp(mama);
});

afterAll(disconnectXmpp);

afterEach(async () => {
  revokeAllMediaUrls();
  await files?.stop();
  files = null;
});

async function send(file: Blob): Promise<string> {
  const { uploadBlob, uploadName, uploadMime, finish } = await sealFileForUpload(file);
  return finish((await uploadFile(uploadBlob, uploadName, uploadMime)).getUrl);
}

it('gives players no list of addresses that they would fetch', async () => {
  const list = '#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\nhttps://strangers.test/film.ts\n';
  const link = await send(new File([list], 'film.mp4', { type: 'video/mp4' }));
  const shown = await (await fetch(await decryptMediaToUrl(link, 'video/mp4'))).text();
  expect([shown, await (await openMediaFile(link)).text()]).toEqual(['', list]);

  files = await startFileServer({ '/list': { text: list }, '/film': { text: 'film' } });
  const { jid } = useSession.getState();
  useSession.setState({ jid: bareJid('mama@localhost') });
  const { signal } = new AbortController();
  const stays = ['list', 'film', 'nothing'].map((name) =>
    staysOnItsServer(`http://share.localhost:${files?.port}/${name}`, signal),
  );
  expect(await Promise.all(stays)).toEqual([false, true, false]);
  useSession.setState({ jid });
});

it('opens a film byte for byte, once for all who show it', async () => {
  // Many pieces, and a last one that is no whole block.
  const numbers = new Uint32Array(5 * MEGABYTE).map((_, index) => index);
  const link = await send(new Blob([numbers, 'end']));
  expect(hasDecryptedMedia(link)).toBe(false);
  const [src, other] = await Promise.all([
    decryptMediaToUrl(link, 'video/mp4'),
    decryptMediaToUrl(link, 'video/mp4'),
  ]);
  expect([src, hasDecryptedMedia(link)]).toEqual([other, true]);
  const opened = await (await fetch(src)).blob();
  expect([opened.type, await opened.slice(-3).text()]).toEqual(['video/mp4', 'end']);
  const openedNumbers = new Uint32Array(await opened.slice(0, -3).arrayBuffer());
  expect(openedNumbers.length).toBe(numbers.length);
  expect(openedNumbers.findIndex((number, index) => number !== index)).toBe(-1);
  expect(getProcess(mediaJournalId(link))?.ok).toBe(true);
});

it('opens files of clients that seal with a longer vector', async () => {
  const iv = crypto.getRandomValues(new Uint8Array(16));
  const keyBytes = crypto.getRandomValues(new Uint8Array(32));
  const key = await crypto.subtle.importKey('raw', keyBytes, 'AES-GCM', false, ['encrypt']);
  const plain = new TextEncoder().encode('Старое письмо');
  const sealed = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, plain);
  const { getUrl } = await uploadFile(new Blob([sealed]), 'letter.bin', '');
  const link = `${getUrl.replace('https', 'aesgcm')}#${bytesToHex(iv)}${bytesToHex(keyBytes)}`;
  expect(await (await openMediaFile(link)).text()).toBe('Старое письмо');
});

it('gives no file to the page that could run in it', async () => {
  const link = await send(new Blob(['<script>alert(1)</script>']));
  for (const type of ['text/html', 'image/svg+xml', 'application/xhtml+xml']) {
    expect((await openMediaFile(link, type)).type).toBe('application/octet-stream');
    revokeAllMediaUrls();
  }
});

it('says what is wrong with a file, and what is worth another try', async () => {
  const link = await send(new Blob(['Привет']));
  const failure = (url: string) => decryptMediaToUrl(url).catch((error: unknown) => error);
  const wrongKey = await failure(
    link.replace(/.{4}$/, (end) => (end === '0000' ? '1111' : '0000')),
  );
  expect([classifyMediaError(wrongKey), mediaRetryDelay(wrongKey, 0)]).toEqual(['key', null]);
  expect(classifyMediaError(await failure(link.split('#')[0] ?? ''))).toBe('key');

  files = await startFileServer({
    '/busy': { status: 503 },
    '/broken': { size: 9e5, endsAt: 1e5 },
  });
  const gone = await failure(`${files.url}/gone`);
  expect(String(gone)).toContain('больше не лежит (404)');
  expect(mediaRetryDelay(gone, 0)).toBeNull();
  expect(mediaRetryDelay(await failure(`${files.url}/busy`), 5)).toBeGreaterThan(20_000);
  expect(mediaRetryDelay(await failure(`${files.url}/busy`), 6)).toBeNull();
  expect(classifyMediaError(await failure(`http://files.household.test:1/`))).toBe('network');
});

it('asks nobody at home for what a message names, but the household’s own server', async () => {
  // The browser doesn't tell the page what this one answers.
  const headers = { 'access-control-allow-origin': 'https://a.test', location: '/home' };
  const foreign = await startSecureFileServer({ '/trap': { status: 302, headers } });
  files = await startFileServer({ '/photo': { text: 'photo' } });
  const known = await files.connections();
  const { jid } = useSession.getState();
  useSession.setState({ jid: bareJid('mama@localhost') });
  // Without a certificate a name may stand for any device.
  for (const name of ['127.0.0.1', 'files.household.test']) {
    const refused = decryptMediaToUrl(`http://${name}:${files.port}/photo`);
    await expect(refused).rejects.toThrow('Не удалось скачать');
  }
  expect(await files.connections()).toBe(known);
  const own = await openMediaFile(`http://share.localhost:${files.port}/photo`);
  expect(await own.text()).toBe('photo');
  await decryptMediaToUrl(`${foreign.url}/trap`).catch(String);
  expect(await foreign.asked()).toEqual(['/trap']);
  useSession.setState({ jid });
  await foreign.stop();
});

it('fetches only what is still wanted when its turn comes', async () => {
  const answers = { size: 300_000, gapMs: 50 };
  const paths = Array.from({ length: 12 }, (_, index) => `/${index}`);
  files = await startFileServer(Object.fromEntries(paths.map((path) => [path, answers])));
  const { url } = files;
  const scrolledPast = new AbortController();
  const { signal } = scrolledPast;
  const early = paths.slice(0, 9).map((path) => decryptMediaToUrl(url + path, '', { signal }));
  const outcomes = Promise.allSettled(early);
  const late = paths.slice(8).map((path) => decryptMediaToUrl(url + path, '', { priority: true }));
  await expect.poll(files.asked).toHaveLength(3);
  scrolledPast.abort();
  expect((await outcomes).every(({ status }) => status === 'rejected')).toBe(true);
  await Promise.all(late);
  expect((await files.asked()).toSorted()).toEqual(
    ['/0', '/1', '/2', ...paths.slice(8)].toSorted(),
  );
});

it('ends a download that nobody wants any more, unless its file belongs to a chat', async () => {
  files = await startFileServer({
    '/song': { size: 9e6, gapMs: 50 },
    '/photo': { size: 3e5, gapMs: 50 },
  });
  const { url, open } = files;
  const beginAndLeave = async (path: string, chat?: BareJid) => {
    const wanted = new AbortController();
    const file = openMediaFile(url + path, '', { signal: wanted.signal, chat });
    await expect.poll(open).toBe(1);
    wanted.abort();
    await expect(file).rejects.toThrow();
  };
  await beginAndLeave('/song');
  await expect.poll(open).toBe(0);
  await beginAndLeave('/photo', bareJid('papa@localhost'));
  await expect.poll(() => hasDecryptedMedia(`${url}/photo`)).toBe(true);
});

it('lets go of the files that were seen longest ago, and of none that is shown', async () => {
  const block = new Blob([new Uint8Array(MEGABYTE)]);
  const photo = new Blob(Array<Blob>(15).fill(block));
  const names = ['film', '1', '2', '3', '4', '5', '6', '7', '8'].map((name) => `https://a/${name}`);
  const endFilm = holdMedia('https://a/film');
  for (const name of names) addOpenedMedia(name, photo);
  const gone = () => names.filter((name) => !hasDecryptedMedia(name)).map((name) => name.at(-1));
  expect(gone()).toEqual(['1', '2']);
  endFilm();
  expect(gone()).toEqual(['1', '2', '3']);
});
