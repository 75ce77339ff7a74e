import { afterEach, beforeEach, expect, it } from 'vitest';
import { createIndexedTable } from '../../platform/indexed-table';
import { startFileServer, type TestFileServer } from '../../platform/testing/servers';
import { largeFilm } from './large-film.fixture';
import { FAVORITES_PACK_ID, getStickerBlob, type StickerPack, useStickers } from './sticker-packs';
import { fetchTelegramStickerPack, parseStickerPackName } from './telegram-pack';

const TOKEN = '123456789:AAbbCCddEEffGGhhIIjjKKllMMnnOOpp';
const API = `/bot${TOKEN}`;

let server: TestFileServer | undefined;

beforeEach(async () => {
  const { packs, removePack } = useStickers.getState();
  for (const { id } of packs) await removePack(id);
});
afterEach(() => server?.stop());

const importPack = (
  title: string,
  ...rest: [files: { blob: Blob; name?: string }[], options?: { tgShortName?: string }]
) => useStickers.getState().importBlobsAsPack(title, ...rest);
const keyOf = (pack: StickerPack, at: number) => pack.stickers[at]?.blobKey ?? '';
const stored = () => JSON.parse(localStorage.getItem('ruredazidar-stickers-meta') ?? '').state;
const kept = () => createIndexedTable<Blob>('ruredazidar-stickers', 'blobs').entries();

async function draw(width: number, height = width, type = 'image/png'): Promise<Blob> {
  const surface = new OffscreenCanvas(width, height);
  surface.getContext('2d')?.fillRect(0, 0, width / 2, height / 2);
  return surface.convertToBlob({ type });
}

/** A picture that says of itself to be as large as no picture is. */
async function makeBomb(): Promise<Blob> {
  const bytes = new Uint8Array(await (await draw(8)).arrayBuffer());
  new DataView(bytes.buffer).setUint32(16, 60_000);
  new DataView(bytes.buffer).setUint32(20, 60_000);
  const head = bytes.subarray(12, 29);
  let crc = ~0;
  for (const byte of head) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0);
  }
  new DataView(bytes.buffer).setUint32(29, ~crc);
  return new Blob([bytes], { type: 'image/png' });
}

/** Answers as Telegram does for one pack, whose files are given; null for one that is gone. */
async function startTelegram(name: string, files: (Blob | null)[], title = 'Коты') {
  const json = (result: unknown) => ({ text: JSON.stringify({ ok: true, result }) });
  const stickers = files.map((_, at) => ({ file_id: `f${at}` }));
  const answers: Record<string, object> = {
    [`${API}/getStickerSet?name=${name}`]: json({ name, title, stickers }),
  };
  for (const [at, file] of files.entries()) {
    answers[`${API}/getFile?file_id=f${at}`] = json({ file_path: `stickers/${at}.webp` });
    if (!file) continue;
    const bytes = new Uint8Array(await file.arrayBuffer());
    answers[`/file${API}/stickers/${at}.webp`] = { base64: btoa(String.fromCharCode(...bytes)) };
  }
  server = await startFileServer(answers);
  return [server.url];
}

/** Such a document may repeat its parts until they take all the memory. */
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';

async function importFromTelegram(link: string, endpoints: string[]) {
  const pack = await fetchTelegramStickerPack(link, { token: TOKEN, endpoints });
  const { title, stickers, shortName: tgShortName, total } = pack;
  return useStickers.getState().importBlobsAsPack(title, stickers, { tgShortName, total });
}

it.each([
  ['  Cats_1 ', 'Cats_1'],
  ['https://t.me/addstickers/Cats?x=1', 'Cats'],
  ['смотри: T.ME/addstickers/Cats', 'Cats'],
  ['a', null],
  ['owner/pack', null],
  ['a'.repeat(65), null],
  ['https://example.org/addstickers/Cats', null],
])('reads the pack’s name from %j', (text, name) => {
  expect(parseStickerPackName(text)).toBe(name);
});

it('keeps what can be a sticker, small and in a usual form, and nothing else', async () => {
  const files = [
    { blob: await draw(100), name: 'кот.png' },
    { blob: new Blob([new Uint8Array([0x1f, 0x8b, 8, 0])]), name: 'прыжок.tgs' },
    { blob: await draw(2_000, 1_000, 'image/jpeg'), name: 'дача.jpg' },
    { blob: new Blob(['<h1>502</h1>'], { type: 'image/png' }), name: 'страница.png' },
    { blob: await makeBomb(), name: 'огромный.png' },
    { blob: new Blob([new Uint8Array([0x1a, 0x45, 0xdf, 0xa3, 1])]), name: 'обрывок.webm' },
    { blob: largeFilm, name: 'кино.webm' },
    { blob: new Blob([DRAWING], { type: 'image/svg+xml' }), name: 'герб.svg' },
    { blob: new Blob([]), name: 'пустой.png' },
  ];
  const pack = await importPack('  <b>Наши</b>\nкоты ', files);
  expect(pack).toMatchObject({ title: '<b>Наши</b> коты', source: 'files' });
  expect(pack.stickers.map(({ mime, name }) => [mime, name])).toEqual([
    ['image/png', 'кот.png'],
    ['image/webp', 'дача.webp'],
  ]);
  const photo = await createImageBitmap((await getStickerBlob(keyOf(pack, 1))) ?? new Blob());
  expect([photo.width, photo.height]).toEqual([512, 256]);
  await expect(importPack('', files.slice(3))).rejects.toThrow('Нет подходящих файлов');
  expect(stored().packs).toEqual([JSON.parse(JSON.stringify(pack))]);
  expect((await kept()).size).toBe(2);
});

it('leaves nothing of a removed pack behind, and shows the next one', async () => {
  const blob = await draw(10);
  const [cats, dogs] = [await importPack('Коты', [{ blob }]), await importPack('Псы', [{ blob }])];
  const { toggleFavorite, removePack } = useStickers.getState();
  toggleFavorite(cats.coverId);
  toggleFavorite(dogs.coverId);
  expect(stored()).toMatchObject({
    activePackId: dogs.id,
    favorites: [dogs.coverId, cats.coverId],
  });
  await removePack(dogs.id);
  expect(stored()).toMatchObject({ activePackId: cats.id, favorites: [cats.coverId] });
  useStickers.getState().setActivePack(FAVORITES_PACK_ID);
  await removePack(cats.id);
  expect(stored()).toMatchObject({ packs: [], favorites: [] });
  expect((await kept()).size).toBe(0);
});

it('replaces a pack of Telegram’s only by one that came whole', async () => {
  const [one, two] = [await draw(20), await draw(30)];
  let endpoints = await startTelegram('Cats', [one, null, two]);
  const first = await importFromTelegram('Cats', endpoints);
  expect(first).toMatchObject({ title: 'Коты', tgShortName: 'Cats', source: 'telegram' });
  expect(first.stickers.map(({ name }) => name)).toEqual([
    'sticker-Cats_1.png',
    'sticker-Cats_3.png',
  ]);
  await expect(importFromTelegram('Cats', endpoints)).rejects.toThrow('2 из 3');
  expect(useStickers.getState().packs).toEqual([first]);

  await server?.stop();
  endpoints = await startTelegram('CATS', [one, two, one]);
  const second = await importFromTelegram('t.me/addstickers/CATS', endpoints);
  expect(useStickers.getState().packs).toEqual([second]);
  expect((await kept()).size).toBe(3);
});

it('waits for a silent relay only once, and gives up on a line that is gone', async () => {
  const picture = await draw(20);
  const [api = ''] = await startTelegram('Cats', [picture, picture]);
  const relay = await startFileServer({});
  const pack = await importFromTelegram('Cats', [relay.url, api]);
  expect(pack.stickers).toHaveLength(2);
  expect(await relay.asked()).toHaveLength(1);
  await relay.stop();

  await server?.stop();
  const gone = await startTelegram(
    'Dogs',
    Array.from({ length: 50 }, () => null),
  );
  await expect(importFromTelegram('Dogs', gone)).rejects.toThrow('ни одного стикера');
  expect(await server?.asked()).toHaveLength(1 + 3 * 2);
});

it('says why Telegram refuses, and never the token', async () => {
  const refusal = { ok: false, error_code: 404, description: `Not Found: ${API}/getStickerSet` };
  const path = `${API}/getStickerSet`;
  server = await startFileServer({ [path]: { status: 404, text: JSON.stringify(refusal) } });
  const failing = importFromTelegram('Cats', [server.url]);
  await expect(failing).rejects.toThrow(/токен бота недействителен.*Not Found: \/bot…/);
  await server.stop();
  server = await startFileServer({ [path]: { status: 502, text: `Cannot GET ${path}` } });
  const silent = importFromTelegram('Cats', [server.url]);
  await expect(silent).rejects.toThrow('Telegram недоступен. HTTP 502: Cannot GET /bot…/');
  await server.stop();
  // Only the start of such a page is kept, and it ends in the middle of the token.
  server = await startFileServer({ [path]: { status: 502, text: '-'.repeat(150) + path } });
  const cut = importFromTelegram('Cats', [server.url]);
  await expect(cut).rejects.toThrow(/-\/bot…$/);
});
