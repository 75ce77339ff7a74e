import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { useSession } from '../../chats/store';
import {
  drawChat,
  fillChat,
  makeMessage,
  makeMessages,
  preparePage,
} from '../messages/household.fixture';
import { detectLetterbox, letterboxScale } from './letterbox';
import { requestVideoNote } from './VideoNoteButton';

let mediaUrl = '';
let stop = () => {};

const box = () => page.getByRole('log').element() as HTMLElement;
const film = () => document.querySelector('video[src]') as HTMLVideoElement;
const slide = (label: string, value: string) => page.getByLabelText(label).fill(value);

beforeAll(async () => {
  mediaUrl = await record(4000);
});
beforeEach(async () => {
  await preparePage();
  const note = makeMessage(0, { mediaKind: 'videonote', mediaUrl, body: '', mine: false });
  fillChat([note, ...makeMessages(1, 300)], { mamComplete: true });
  stop = drawChat();
  box().scrollTop = 0;
  await page.getByTitle('Смотреть').click();
  // A busy machine must not reach its end meanwhile.
  film().playbackRate = 0.3;
  await expect.poll(() => film().currentTime).toBeGreaterThan(0.1);
});
afterEach(() => stop());

it('is heard further while its row is out of sight, and found again where it is', async () => {
  const playing = film();
  box().scrollTop = box().scrollHeight;
  await expect.poll(() => playing.closest('[role=log]')).toBeNull();
  const leftAt = playing.currentTime;
  await expect.poll(() => playing.currentTime).toBeGreaterThan(leftAt + 0.2);
  box().scrollTop = 0;
  await expect.element(page.getByTitle('Пауза')).toBeVisible();
  expect(film()).toBe(playing);
  expect(playing.closest('[role=log]')).not.toBeNull();

  useSession.getState().setActive(null);
  expect(playing.paused).toBe(true);
  expect(document.querySelector('video[src]')).toBeNull();
});

it('goes on at large, with its speed, and back in its row', async () => {
  const pauses = vi.fn();
  film().addEventListener('pause', pauses);
  await page.getByTitle('Открыть больше').click();
  const theatre = page.getByRole('dialog', { name: 'Кака' });
  await expect.element(theatre.getByText(/0:0\d \/ 0:0[34]/)).toBeVisible();
  await slide('Громкость', '0.4');
  await slide('Перемотка', '1');
  await expect.poll(() => film().currentTime).toBeGreaterThan(1);
  await slide('Скорость', '0.5');
  await page.getByRole('button', { name: 'Закрыть' }).last().click();
  await expect.element(theatre).not.toBeInTheDocument();
  expect(film().closest('[role=log]')).not.toBeNull();
  expect(film()).toMatchObject({ paused: false, playbackRate: 0.5, volume: 0.4, loop: true });
  expect(film().currentTime).toBeGreaterThan(1);
  expect(pauses).not.toHaveBeenCalled();
});

it('is silent while another film is heard, or one is made', async () => {
  const note = film();
  const other = { mediaKind: 'video', mediaUrl, body: '', mine: false } as const;
  useSession.getState().addMessage(makeMessage(400, other));
  box().scrollTop = box().scrollHeight;
  await page.getByTitle('Смотреть').last().click();
  await expect.poll(() => note.paused).toBe(true);
  const { paused } = film();
  expect(paused).toBe(false);
  requestVideoNote();
  await expect.poll(() => film().paused).toBe(true);
});

it('offers a note that is no film as a file', async () => {
  const words = URL.createObjectURL(new Blob(['Просто слова'], { type: 'video/webm' }));
  const note = { mediaKind: 'videonote', mediaUrl: words, body: '', mine: false } as const;
  useSession.getState().addMessage(makeMessage(400, { ...note, fileName: 'кака.webm' }));
  box().scrollTop = box().scrollHeight;
  await expect.element(page.getByText('кака.webm')).toBeVisible();
});

it('finds a film of the chat again where it was left', async () => {
  const other = { mediaKind: 'video', mediaUrl, body: '', mine: false } as const;
  useSession.getState().addMessage(makeMessage(400, other));
  box().scrollTop = box().scrollHeight;
  await page.getByTitle('Смотреть').last().click();
  const watched = () => document.querySelector<HTMLVideoElement>('[aria-label=Видео]');
  await expect.poll(() => watched()?.currentTime).toBeGreaterThan(1);
  stop();
  expect(watched()).toBeNull();
  stop = drawChat();
  await expect.poll(() => watched()?.currentTime).toBeGreaterThan(0.5);
  expect(watched()?.paused).toBe(true);
});

interface Film {
  bar: number;
  light: number;
  width?: number;
  height?: number;
}

it.each<[string, Film, { warmup: boolean; scale: number }]>([
  ['of a tenth', { bar: 0.1, light: 200 }, { warmup: false, scale: 1.25 }],
  ['that are hardly there', { bar: 0.02, light: 200 }, { warmup: false, scale: 1 }],
  ['of a film that is still dark', { bar: 0.1, light: 5 }, { warmup: true, scale: 1 }],
  [
    'of a film that is all height',
    { bar: 0.1, light: 200, width: 8, height: 4000 },
    { warmup: false, scale: 1.25 },
  ],
])('cuts off black bars %s', async (_, { bar, light, width = 320, height = 240 }, expected) => {
  const { canvas, context } = makeCanvas(width, height);
  context.fillRect(0, 0, width, height);
  context.fillStyle = `rgb(${light} ${light} ${light})`;
  context.fillRect(0, height * bar, width, height * (1 - 2 * bar));
  const video = document.createElement('video');
  video.muted = true;
  video.srcObject = canvas.captureStream(10);
  await video.play();
  const letterbox = detectLetterbox(video);
  expect(letterbox.warmup).toBe(expected.warmup);
  expect(letterboxScale(letterbox)).toBeCloseTo(expected.scale, 1);
});

function makeCanvas(width: number, height: number) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no canvas');
  return { canvas, context };
}

/** A film that, like all of a recorder, doesn't say how long it is. */
async function record(ms: number): Promise<string> {
  const { canvas, context } = makeCanvas(160, 120);
  const drawing = setInterval(() => {
    context.fillStyle = `hsl(${performance.now() / 20} 80% 50%)`;
    context.fillRect(0, 0, 160, 120);
  }, 40);
  const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
  const film = new Promise<Blob>((resolve) => {
    recorder.ondataavailable = ({ data }) => resolve(data);
  });
  recorder.start();
  setTimeout(() => recorder.stop(), ms);
  const url = URL.createObjectURL(await film);
  clearInterval(drawing);
  return url;
}
