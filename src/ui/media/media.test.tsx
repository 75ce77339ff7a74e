import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { bytesToBase64 } from '../../common/bytes';
import { bareJid } from '../../common/jid';
import { revokeAllMediaUrls } from '../../messaging/files/decrypt-media';
import { largeFilm } from '../../messaging/stickers/large-film.fixture';
import {
  startFileServer,
  startSecureFileServer,
  type TestFileServer,
} from '../../platform/testing/servers';
import {
  drawChat,
  fillChat,
  makeMessage,
  makeMessages,
  PEER,
  preparePage,
} from '../messages/household.fixture';
import { saveMedia } from './media-files';

/** A picture of 120 by 90 dots, in letters that any server can send as a text. */
const PICTURE = 'GIF89ax\0Z\0\0\0\0,\0\0\0\0\x01\0\x01\0\0\x02\x02D\x01\0;';

let files: TestFileServer | null = null;
let stop = () => {};

const box = () => page.getByRole('log').element() as HTMLElement;
const photo = (at: number, mediaUrl: string, fields: Partial<ChatMessage> = {}) =>
  makeMessage(at, { mediaKind: 'image', mediaUrl, body: mediaUrl, mine: false, ...fields });

beforeAll(async () => {
  await preparePage();
  // Its dialog would wait for somebody.
  vi.stubGlobal('showSaveFilePicker', undefined);
});
afterEach(async () => {
  stop();
  revokeAllMediaUrls();
  await files?.stop();
  files = null;
});

function open(...messages: ChatMessage[]): void {
  fillChat(messages, { mamComplete: true });
  stop = drawChat();
}

it('fetches the pictures that the reader comes near to, and each of them once', async () => {
  const paths = Array.from({ length: 40 }, (_, at) => `/${at}.gif`);
  files = await startSecureFileServer(
    Object.fromEntries(paths.map((path) => [path, { text: PICTURE }])),
  );
  const { url } = files;
  open(
    ...paths.map((path, at) => photo(at, url + path, { mediaSize: { width: 120, height: 90 } })),
  );
  const isShown = (at: number) => expect.poll(() => pictureOf(at)?.naturalWidth).toBe(120);
  await isShown(39);
  box().scrollTop = 0;
  await isShown(0);
  box().scrollTop = box().scrollHeight;
  await isShown(39);
  const asked = (await files.asked()).map((path) => Number.parseInt(path.slice(1), 10));
  expect(new Set(asked).size).toBe(asked.length);
  expect(asked.filter((at) => at > 8 && at < 31)).toEqual([]);
});

it('keeps what is being read in its place while pictures of unknown sizes come in above', async () => {
  const sizes = Array.from({ length: 60 }, (_, at) => [300 + at * 7, at % 3 ? 200 + at * 5 : 900]);
  const photos = await Promise.all(
    sizes.map(async ([width = 0, height = 0], at) => photo(at, await paint(width, height))),
  );
  open(...photos, ...makeMessages(60, 20));
  await expect.poll(() => box().scrollTop).toBeGreaterThan(1000);
  for (let turn = 0; turn < 10; turn++) {
    await expect.poll(areSized).toBe(true);
    const before = tops();
    await userEvent.wheel(page.getByRole('log'), { delta: { y: -300 } });
    await expect.poll(() => movement(before)).toEqual([300, 300]);
    await expect.poll(areSized).toBe(true);
    expect(movement(before)).toEqual([300, 300]);
  }
});

it.each([
  ['is gone', '/gone.jpg', ['Фото недоступно', 'Можно попросить прислать заново']],
  ['has expired', '/old.jpg', ['Фото недоступно', 'Можно попросить прислать заново']],
  ['has no key', 'aesgcm://files.household.test/x.jpg#12', ['В ссылке нет ключа']],
  ['is not given out', '/closed.jpg', ['Не удалось расшифровать', '(403)', 'Повторить']],
])('says why a picture %s', async (_, link, words) => {
  files = await startSecureFileServer({
    '/closed.jpg': { status: 403 },
    '/old.jpg': { status: 410 },
  });
  open(photo(1, link.startsWith('/') ? files.url + link : link, { fileName: 'Дача.jpg' }));
  for (const text of words) await expect.element(box()).toHaveTextContent(text);
});

it('tries again by itself when the line is back', async () => {
  files = await startSecureFileServer({ '/a.jpg': { status: 503 } });
  // Nobody waits a minute for the last try.
  const random = vi.spyOn(Math, 'random').mockReturnValue(-7 / 6);
  open(photo(1, `${files.url}/a.jpg`));
  await expect.element(page.getByRole('button', { name: 'Повторить' })).toBeVisible();
  random.mockRestore();
  const tries = (await files.asked()).length;
  useSession.setState({ conn: 'reconnecting' });
  await expect.element(page.getByRole('button', { name: 'Повторить' })).toBeVisible();
  useSession.setState({ conn: 'online' });
  await expect.poll(async () => (await files?.asked())?.length).toBeGreaterThan(tries);
});

it('shows step by step how a file was opened', async () => {
  files = await startSecureFileServer({ '/closed.jpg': { status: 403 } });
  open(photo(1, `${files.url}/closed.jpg`));
  await page.getByRole('button', { name: 'Посмотреть процесс' }).click();
  const dialog = page.getByRole('dialog', { name: 'Процесс расшифровки' });
  await expect.element(dialog).toHaveTextContent(/Скачиваю файл с сервера.*Не получилось за/);
});

it.each([
  // 400 million of them, in a few letters.
  ['image', ' N N'],
  // 49 million, which are many for anything but a photo.
  ['image', 'X\x1bX\x1b'],
  // 17 million, for a picture as large as a thumb.
  ['sticker', '\0\x10\0\x10'],
] as const)('draws no %s whose dots would take all the memory', async (mediaKind, size) => {
  const bomb = PICTURE.replace('x\0Z\0', size).replace('\x01\0\x01\0', size);
  open(photo(1, URL.createObjectURL(new Blob([bomb])), { mediaKind, fileName: 'Дача.gif' }));
  const drawn: string[] = [];
  new MutationObserver(() => {
    const picture = pictureOf(1);
    if (picture) drawn.push(getComputedStyle(picture).visibility);
  }).observe(document.body, { subtree: true, childList: true, attributes: true });
  await expect.element(page.getByTitle('Скачать Дача.gif')).toBeVisible();
  expect(drawn).not.toContain('visible');
});

it('draws the largest photos of phones', async () => {
  const bytes = new Uint8Array(await (await fetch(await paint(16, 16))).arrayBuffer());
  const sizeAt = bytes.findIndex((byte, at) => byte === 0xff && bytes[at + 1] === 0xc0) + 5;
  // 8160 by 6120 dots, most of which are missing.
  bytes.set([0x17, 0xe8, 0x1f, 0xe0], sizeAt);
  open(photo(1, URL.createObjectURL(new Blob([bytes]))));
  await expect.poll(() => pictureOf(1)?.naturalWidth).toBe(8160);
  await expect.element(pictureOf(1)).toBeVisible();
});

it.each(['sticker', 'audio', 'videonote', 'video'] as const)(
  'plays no %s that would take all the memory',
  async (mediaKind) => {
    const bytes = new Uint8Array(await largeFilm.arrayBuffer());
    // What it says of its width and height: 16383 dots each.
    const sizeAt = bytes.findIndex((byte, at) => byte === 0xb0 && bytes[at + 4] === 0xba);
    for (const at of [2, 6]) bytes.set([0x3f, 0xff], sizeAt + at);
    const mediaUrl = URL.createObjectURL(new Blob([bytes], { type: 'video/webm' }));
    open(photo(1, mediaUrl, { mediaKind, mime: 'video/webm', fileName: 'Кот.webm' }));
    await expect.element(page.getByTitle('Скачать Кот.webm')).toBeVisible();
    expect(document.querySelector('video')).toBeNull();
  },
);

it('shows nothing in place that could run there, and saves it byte for byte', async () => {
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>';
  files = await startSecureFileServer({
    '/a.svg': { text: drawing, headers: { 'content-type': 'image/svg+xml' } },
    // Declared as a photo.
    '/b.jpg': { text: drawing, headers: { 'content-type': 'image/svg+xml' } },
  });
  open(
    photo(1, `${files.url}/a.svg`, { mime: 'image/svg+xml', fileName: 'Герб.svg' }),
    photo(2, `${files.url}/b.jpg`, { mime: 'image/jpeg', fileName: 'Дача.jpg' }),
  );
  const saved = new Promise<{ name: string; type: string; text: string }>((resolve) => {
    const take = async (event: Event) => {
      const link = event.target;
      if (!(link instanceof HTMLAnchorElement)) return;
      event.preventDefault();
      document.removeEventListener('click', take);
      const file = await (await fetch(link.href)).blob();
      resolve({ name: link.download, type: file.type, text: await file.text() });
    };
    document.addEventListener('click', take);
  });
  await expect.element(page.getByRole('button', { name: 'Дача.jpg' })).toBeVisible();
  await expect.poll(() => box().querySelector('img')).toBeNull();
  await page.getByRole('button', { name: 'Герб.svg' }).click();
  const type = 'application/octet-stream';
  expect(await saved).toEqual({ name: 'Герб.svg', type, text: drawing });
});

it('saves no error page and nothing empty in place of a file', async () => {
  files = await startSecureFileServer({
    '/photo.jpg': { text: '\n<!DOCTYPE html><p>Sorry' },
    '/page.html': { text: '<html>' },
    '/plan.svg': { text: '<!DOCTYPE svg><svg/>' },
    '/empty.pdf': { text: '' },
  });
  const { url } = files;
  const error = async (path: string) => {
    const result = await saveMedia(url + path);
    return result.ok ? null : !result.canceled && result.error;
  };
  expect(await error('/photo.jpg')).toContain('Вместо файла пришло что-то другое (24 байт)');
  expect(await error('/empty.pdf')).toContain('пустой файл');
  expect([await error('/page.html'), await error('/plan.svg')]).toEqual([null, null]);
});

it('lets nobody know who looks at a picture but contacts and the own server', async () => {
  files = await startSecureFileServer({ '/a.gif': { text: PICTURE } });
  const message = photo(1, `${files.url}/a.gif`);
  const me = bareJid('anna@elsewhere.test');
  fillChat([message], {}, me);
  stop = drawChat();
  const show = page.getByRole('button', { name: 'Скачать и смотреть' });
  await expect.element(show).toBeVisible();
  expect(await files.connections()).toBe(0);
  await show.click();
  await expect.poll(() => pictureOf(1)?.naturalWidth).toBe(120);

  stop();
  revokeAllMediaUrls();
  fillChat([message], { subscription: 'both' }, me);
  stop = drawChat();
  await expect.poll(() => pictureOf(1)?.naturalWidth).toBe(120);

  // Without a certificate a name of the own server may stand for a device at home.
  stop();
  const router = await startFileServer({});
  fillChat([photo(1, `${router.url}/reboot?x=.gif`)], { subscription: 'both' });
  stop = drawChat();
  await show.click();
  await expect.element(box()).toHaveTextContent('Не удалось');
  expect(await router.connections()).toBe(0);
  await router.stop();
});

it('fetches a large film only when somebody asks for it, and shows how far that is', async () => {
  files = await startSecureFileServer({
    '/film.mp4': { size: 40 * 1024 * 1024, silentAt: 2 ** 24 },
  });
  const mediaUrl = `${files.url}/film.mp4`;
  open(makeMessage(1, { mediaKind: 'video', mediaUrl, body: mediaUrl, mime: 'video/mp4' }));
  await page.getByRole('button', { name: 'Скачать и смотреть' }).click();
  await expect.element(box()).toHaveTextContent(/Расшифровка… \d\d%/);
});

it('plays a film by itself that somebody has asked for', async () => {
  const base64 = bytesToBase64(new Uint8Array(await largeFilm.arrayBuffer()));
  files = await startSecureFileServer({ '/film.webm': { base64 } });
  const mediaUrl = `${files.url}/film.webm`;
  const film = photo(1, mediaUrl, { mediaKind: 'video', mime: 'video/webm' });
  fillChat([film], {}, bareJid('anna@elsewhere.test'));
  stop = drawChat();
  await page.getByRole('button', { name: 'Скачать и смотреть' }).click();
  await expect.poll(() => document.querySelector('video')?.played.length).toBe(1);
});

it('plays a recording that does not know its own length', async () => {
  open(makeMessage(1, { mediaKind: 'audio', mediaUrl: await record(1200), body: '' }));
  const player = page.getByRole('button', { name: 'Слушать' });
  const position = page.getByRole('slider', { name: 'Позиция' });
  await expect.poll(() => Number(position.element().getAttribute('max'))).toBeGreaterThan(0.9);
  expect(Number(position.element().getAttribute('max'))).toBeLessThan(2);
  await player.click();
  const seconds = () => Number((position.element() as HTMLInputElement).value);
  await expect.poll(seconds).toBeGreaterThan(0);
  await expect.element(page.getByRole('button', { name: 'Слушать' })).toBeVisible();
  await expect.poll(seconds).toBe(0);
});

it('plays one voice at a time, and on at its speed while the reader is elsewhere', async () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, 'play');
  const capture = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  const voice = (at: number) =>
    makeMessage(at, { mediaKind: 'audio', mediaUrl: silence(20), body: '' });
  open(voice(0), ...makeMessages(1, 300), voice(301));
  const buttons = () => page.getByRole('button', { name: /^(Слушать|Пауза)$/ });
  await expect.element(buttons()).toBeVisible();
  await buttons().click();
  await expect.poll(() => play.mock.contexts).toHaveLength(1);
  const [last] = play.mock.contexts as HTMLMediaElement[];
  await expect.poll(() => last?.currentTime).toBeGreaterThan(0.2);

  box().scrollTop = 0;
  await expect.element(page.getByTitle('Слушать')).toBeVisible();
  expect(last?.paused).toBe(false);
  await page.getByTitle('Слушать').click();
  await expect.poll(() => last?.paused).toBe(true);
  const first = play.mock.contexts[1] as HTMLMediaElement;
  await page.getByLabelText('Скорость воспроизведения').fill('2');

  box().scrollTop = box().scrollHeight;
  await expect.element(page.getByLabelText('Скорость воспроизведения')).toHaveValue('1');
  const position = page.getByLabelText('Позиция').element() as HTMLInputElement;
  expect(position.valueAsNumber).toBeCloseTo(last?.currentTime ?? 0, 1);
  const heardS = first.currentTime;
  await expect.poll(() => first.currentTime).toBeGreaterThan(heardS + 0.5);
  box().scrollTop = 0;
  await expect.element(page.getByTitle('Пауза')).toBeVisible();
  await expect.element(page.getByLabelText('Скорость воспроизведения')).toHaveValue('2');
  expect(capture).not.toHaveBeenCalled();

  box().scrollTop = box().scrollHeight;
  await expect.element(page.getByTitle('Слушать')).toBeVisible();
  const { deleteMessageLocal, setActive } = useSession.getState();
  deleteMessageLocal(PEER, 'm0', { isForgotten: false });
  expect(first.paused).toBe(true);
  await page.getByTitle('Слушать').click();
  await expect.element(page.getByTitle('Пауза')).toBeVisible();
  setActive(null);
  expect((play.mock.contexts.at(-1) as HTMLMediaElement).paused).toBe(true);
});

it('opens a picture to look closer, and puts it away with one press', async () => {
  open(photo(1, await paint(800, 600), { fileName: 'Дача.jpg' }));
  await page.getByRole('button', { name: 'Дача.jpg' }).click();
  const viewer = page.getByRole('dialog', { name: 'Просмотр' });
  const picture = viewer.getByRole('img');
  for (let turn = 0; turn < 20; turn++) await userEvent.wheel(picture, { delta: { y: -100 } });
  await viewer.getByRole('button', { name: '5.0x – сбросить' }).click();
  await picture.dblClick();
  await viewer.getByRole('button', { name: '2.0x – сбросить' }).click();
  await picture.click();
  await expect.element(viewer).not.toBeInTheDocument();
});

/** Whether every picture near the view has the box that it needs. */
function areSized(): boolean {
  const { top, bottom } = box().getBoundingClientRect();
  const near = [...box().querySelectorAll('.msg-picture')].filter((picture) => {
    const place = picture.getBoundingClientRect();
    return place.bottom > top - 340 && place.top < bottom + 340;
  });
  return near.every((picture) => {
    const { naturalWidth = 0, naturalHeight = 0 } = picture.querySelector('img') ?? {};
    const shape = picture.clientWidth / picture.clientHeight;
    return Math.abs((shape * naturalHeight) / naturalWidth - 1) < 0.05;
  });
}

function pictureOf(at: number): HTMLImageElement | null {
  return document.querySelector(`[data-msg-id=m${at}] img`);
}

/** Where the rows in view stand. */
function tops(): Map<string, number> {
  const { top, bottom } = box().getBoundingClientRect();
  const rows = [...box().querySelectorAll('.msg')].map((row) => ({
    id: row.id,
    place: row.getBoundingClientRect(),
  }));
  const inView = rows.filter(({ place }) => place.bottom > top && place.top < bottom);
  return new Map(inView.map(({ id, place }) => [id, place.top]));
}

/** The least and the most that rows have moved which were in view before and are now. */
function movement(before: Map<string, number>): number[] {
  const now = tops();
  const moved = [...before].flatMap(([id, top]) => {
    const later = now.get(id);
    return later === undefined ? [] : Math.round(later - top);
  });
  return [Math.min(...moved), Math.max(...moved)];
}

async function paint(width: number, height: number): Promise<string> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')?.fillRect(0, 0, width / 2, height / 2);
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/jpeg' }));
}

/** A recording in which nobody says anything. */
function silence(seconds: number): string {
  const rate = 8000;
  const bytes = new Uint8Array(44 + rate * seconds).fill(128, 44);
  const header = new DataView(bytes.buffer);
  const letters = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  letters(0, 'RIFF');
  header.setUint32(4, bytes.length - 8, true);
  letters(8, 'WAVEfmt ');
  // One channel of plain samples, a byte each.
  [16, 0x10001, rate, rate, 0x80001].forEach((value, at) => {
    header.setUint32(16 + at * 4, value, true);
  });
  letters(36, 'data');
  header.setUint32(40, rate * seconds, true);
  return URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' }));
}

/** A voice message as browsers make them: only who plays it to its end learns how long it is. */
async function record(ms: number): Promise<string> {
  // Without a press the page may make no sound.
  await userEvent.click(document.body);
  const context = new AudioContext();
  const destination = context.createMediaStreamDestination();
  const tone = context.createOscillator();
  tone.connect(destination);
  tone.start();
  const recorder = new MediaRecorder(destination.stream);
  const parts: Blob[] = [];
  recorder.ondataavailable = ({ data }) => parts.push(data);
  const stopped = new Promise((resolve) => {
    recorder.onstop = resolve;
  });
  recorder.start(100);
  await new Promise((resolve) => setTimeout(resolve, ms));
  recorder.stop();
  await stopped;
  await context.close();
  return URL.createObjectURL(new Blob(parts, { type: recorder.mimeType }));
}
