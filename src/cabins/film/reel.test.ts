import { expect, it, onTestFinished, vi } from 'vitest';
import { startSecureFileServer } from '../../platform/testing/servers';
import { playReel } from './reel';
import { useFilm } from './store';
import { FilmSync } from './sync';

const KEY = 'a'.repeat(88);
const LIST = '#EXTM3U\n#EXT-X-TARGETDURATION:9\n#EXTINF:9,\nhttps://strangers.test/film.ts\n';

it('fetches unasked neither more than a film, nor what leads to other servers', async () => {
  const server = await startSecureFileServer({
    '/huge': { size: 101 * 1024 * 1024 },
    '/list': { text: LIST },
  });
  const life = new AbortController();
  onTestFinished(() => {
    life.abort();
    return server.stop();
  });
  const needs = {
    ownNick: () => 'mama',
    isHere: () => true,
    leader: () => null,
    now: Date.now,
    commonNow: Date.now,
  };
  const sync = new FilmSync({ ...needs, send: async () => {}, onChange: () => {} }, life.signal);
  const play = async (url: string) => {
    await sync.open({ url, title: '', mime: '', durationMs: 0 });
    const film = { sync, isWanted: () => false, mayFetch: () => true };
    const video = document.createElement('video');
    playReel(video, film, life.signal);
    await vi.waitFor(() => expect(useFilm.getState().file?.at).toMatch(/unasked|failed/));
    expect(video.src).toBe('');
    return useFilm.getState().file;
  };
  const sealed = `${server.url}/huge#${KEY}`.replace('https:', 'aesgcm:');
  expect(await play(sealed)).toMatchObject({ text: expect.stringContaining('до 100 МБ') });
  useFilm.setState({ file: null });
  expect(await play(`${server.url}/list`)).toEqual({ at: 'unasked' });
});
