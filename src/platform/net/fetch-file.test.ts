import { afterEach, expect, it, onTestFinished } from 'vitest';
import { installSubstitutes } from '../../bridge/bridge';
import { startFileServer, type TestFileServer } from '../testing/servers';
import { fetchFile, fetchFileDirectly } from './fetch-file';
import { FetchFileError } from './fetched-file';

/**
 * Holds one server at a time, so a test calls `serve` once and lists all its answers there.
 */
let server: TestFileServer | null = null;

afterEach(async () => {
  await server?.stop();
  server = null;
});

async function serve(answers: Record<string, object>): Promise<string> {
  server = await startFileServer(answers);
  return server.url;
}

it('fetches a file whole, also one whose size the server keeps to itself', async () => {
  // More than the first buffer of 1,048,576 bytes, so the untold file makes the buffer grow and
  // then be trimmed to its length.
  const size = 5_000_001;
  const headers = { 'content-type': 'video/mp4' };
  const url = await serve({ '/told': { size, headers }, '/untold': { size, isUntold: true } });
  const progress: [number, number?][] = [];
  const told = await fetchFile(`${url}/told`, { onProgress: (...step) => progress.push(step) });
  expect(told).toMatchObject({ status: 200, contentType: 'video/mp4', via: 'fetch' });
  expect(progress.at(-1)).toEqual([size, size]);
  const { bytes } = await fetchFile(`${url}/untold`);
  for (const fetched of [told.bytes, bytes]) {
    expect(fetched.byteLength).toBe(size);
    // The server's byte at each place is the place modulo 256, so a lost or displaced piece breaks
    // the pattern.
    expect(new Uint8Array(fetched).every((byte, index) => byte === (index & 255))).toBe(true);
  }
});

it('hands over the pieces of a file that is too large to be held', async () => {
  const url = await serve({ '/film': { size: 900_000 } });
  const pieces: Blob[] = [];
  const onPiece = async (piece: Uint8Array<ArrayBuffer>) => {
    pieces.push(new Blob([piece]));
  };
  const { bytes } = await fetchFile(`${url}/film`, { onPiece });
  // With `onPiece` nothing is collected, so the result's own buffer is empty.
  expect([new Blob(pieces).size, bytes.byteLength]).toEqual([900_000, 0]);
});

it('goes on where the caller has got to, whatever the server makes of that', async () => {
  // The first answers with the rest only, and counting begins at 300,001. The second sends
  // everything, and `collectBytes` drops what the caller has. Both end at 900,000 of 900,000.
  const url = await serve({
    '/ranges': { size: 900_000, hasRanges: true },
    '/whole': { size: 900_000 },
  });
  for (const path of ['/ranges', '/whole']) {
    const pieces: Uint8Array[] = [];
    const progress: (number | undefined)[][] = [];
    await fetchFile(url + path, {
      start: 300_001,
      // The piece is a view of a larger buffer, so a copy is kept.
      onPiece: (piece) => void pieces.push(piece.slice()),
      onProgress: (...step) => progress.push(step),
    });
    const rest = new Uint8Array(await new Blob(pieces as BlobPart[]).arrayBuffer());
    // The first byte must be 300,001 modulo 256, which is 225. A start that is off by one would
    // show here.
    expect([rest.length, rest[0], progress.at(-1)]).toEqual([
      599_999,
      300_001 & 255,
      [900_000, 900_000],
    ]);
  }
});

it('says why a file can’t be had', async () => {
  const url = await serve({
    '/large': { size: 2_000_000 },
    '/endless': { size: 2_000_000, isUntold: true },
    '/broken': { size: 900_000, endsAt: 300_000 },
    '/moved': { status: 302, headers: { location: '/large' } },
  });
  // '/large' fails by its announced size, '/endless' only once more than a million bytes have
  // come. '/broken' announces 900,000 and stops at 300,000.
  const problem = (path: string) => fetchFile(url + path, { maxBytes: 1_000_000 });
  await expect(problem('/large')).rejects.toBeInstanceOf(FetchFileError);
  await expect(problem('/large')).rejects.toMatchObject({ problem: 'too-large' });
  await expect(problem('/endless')).rejects.toMatchObject({ problem: 'too-large' });
  await expect(problem('/broken')).rejects.toMatchObject({ problem: 'network' });
  await expect(problem('/moved')).rejects.toMatchObject({ problem: 'refused' });
  await expect(problem('/gone')).rejects.toMatchObject({ problem: 'status', status: 404 });
});

it('asks no address of the home network, unless it is told to', async () => {
  await serve({ '/': { text: 'the router' } });
  const url = `http://127.0.0.1:${server?.port}/`;
  await expect(fetchFile(url)).rejects.toMatchObject({ problem: 'refused' });
  // The address is refused before anything is sent, so the server hasn't even seen a connection.
  expect(await server?.connections()).toBe(0);
  expect((await fetchFileDirectly(url)).status).toBe(200);
});

it('ends when it is no longer wanted', async () => {
  // The server falls silent after 100,000 bytes, so only the abort can end this request.
  const url = await serve({ '/film': { size: 2_000_000, silentAt: 100_000 } });
  const controller = new AbortController();
  const onProgress = () => controller.abort(new Error('left'));
  const fetched = fetchFile(`${url}/film`, { signal: controller.signal, onProgress });
  await expect(fetched).rejects.toThrow('left');
});

/** A host with one film in two pieces. What it is asked for stands in `asked`. */
function setHost() {
  const asked: string[] = [];
  // Each read takes one piece away for good, also across several openings of the same host. The
  // different fill values make the seam at 600,000 visible.
  const pieces = [new Uint8Array(600_000).fill(1), new Uint8Array(300_000).fill(2)];
  const host = {
    platform: 'win32',
    async fileFetchOpen(url: string) {
      asked.push(`open ${new URL(url).pathname}`);
      if (url.endsWith('/moved')) return { ok: false, problem: 'refused', error: 'no' };
      return { ok: true, id: 7, status: 200, contentType: 'video/mp4', size: 900_000 };
    },
    async fileFetchRead(id: number) {
      asked.push(`read ${id}`);
      // `isLast` is worked out after the piece was taken, so it is true with the second one. A
      // third read would never be answered.
      const bytes = pieces.shift();
      // What has no end yet is waited for.
      return bytes ? { ok: true, bytes, isLast: pieces.length === 0 } : new Promise(() => {});
    },
    fileFetchClose: (id: number) => asked.push(`close ${id}`),
  };
  Object.assign(globalThis, { ruredazidar: host });
  installSubstitutes({});
  // Runs after a failed test too, so that later tests don't find this host.
  onTestFinished(() => {
    Object.assign(globalThis, { ruredazidar: undefined });
    installSubstitutes({});
  });
  return asked;
}

it('takes a file from the host piece by piece', async () => {
  const asked = setHost();
  const { bytes, ...head } = await fetchFile('https://example.org/film');
  expect(head).toEqual({ status: 200, contentType: 'video/mp4', via: 'bridge' });
  const received = new Uint8Array(bytes);
  expect([received.length, received[599_999], received[600_000]]).toEqual([900_000, 1, 2]);
  // The second piece says that it is the last, so there is no third read before the close.
  expect(asked).toEqual(['open /film', 'read 7', 'read 7', 'close 7']);
});

it('lets the host go whenever it stops', async () => {
  const asked = setHost();
  const moved = fetchFile('https://example.org/moved');
  await expect(moved).rejects.toMatchObject({ problem: 'refused' });
  // One byte less than the announced size, so it fails before the first read and both pieces stay
  // for the next fetch.
  const large = fetchFile('https://example.org/film', { maxBytes: 899_999 });
  await expect(large).rejects.toMatchObject({ problem: 'too-large' });
  // The refused opening gave no id, so there is nothing to close.
  expect(asked).toEqual(['open /moved', 'open /film', 'close 7']);

  const unreadable = new Error('the key doesn’t fit');
  const onPiece = () => Promise.reject(unreadable);
  // The caller's own error comes out as the same object, not wrapped as a 'network' problem.
  await expect(fetchFile('https://example.org/film', { onPiece })).rejects.toBe(unreadable);
  const leaving = new AbortController();
  const left = fetchFile('https://example.org/film', { signal: leaving.signal });
  leaving.abort(new Error('left'));
  await expect(left).rejects.toThrow('left');
  // The fetch fails at once, while the host may still be opening the file. The close follows when
  // the opening is done, hence the polling.
  await expect.poll(() => asked.at(-1)).toBe('close 7');
});
