import { expect, it } from 'vitest';
import { createFileStore } from './file-store';

const piece = (text: string) => new TextEncoder().encode(text).buffer;

it('gives the same file from the disk as from the memory, and leaves no name behind', async () => {
  for (const mostInMemory of [0, 8, 100]) {
    const store = createFileStore(mostInMemory);
    for (const text of ['Юби', 'лей', ' ба', 'бушки']) await store.add(piece(text));
    const film = await store.finish('video/mp4');
    expect([await film.text(), film.type]).toEqual(['Юбилей бабушки', 'video/mp4']);
  }
  expect(await caches.keys()).toEqual([]);
});
