import { afterEach, expect, it } from 'vitest';
import { startFileServer, type TestFileServer } from '../testing/servers';
import { FetchFileError, fetchFile, fetchFileDirectly } from './fetch-file';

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
  expect([new Blob(pieces).size, bytes.byteLength]).toEqual([900_000, 0]);
});

it('says why a file can’t be had', async () => {
  const url = await serve({
    '/large': { size: 2_000_000 },
    '/endless': { size: 2_000_000, isUntold: true },
    '/broken': { size: 900_000, endsAt: 300_000 },
    '/moved': { status: 302, headers: { location: '/large' } },
  });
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
  expect(await server?.connections()).toBe(0);
  expect((await fetchFileDirectly(url)).status).toBe(200);
});

it('ends when it is no longer wanted', async () => {
  const url = await serve({ '/film': { size: 2_000_000, silentAt: 100_000 } });
  const controller = new AbortController();
  const onProgress = () => controller.abort(new Error('left'));
  const fetched = fetchFile(`${url}/film`, { signal: controller.signal, onProgress });
  await expect(fetched).rejects.toThrow('left');
});
