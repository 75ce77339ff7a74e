import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { conversationKey } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { cameraErrorText } from '../../media/own/explain-camera';
import { textOutbox } from '../../messaging/sending/outbox';
import { useSettings } from '../../platform/settings';
import {
  drawChat,
  fillChat,
  ME,
  makeMessages,
  PEER,
  preparePage,
} from '../messages/household.fixture';
import { createNoteFilm } from './note-film';
import { requestVideoNote } from './VideoNoteButton';

const { mediaDevices } = navigator;

/** Everything that has been opened since the test began. */
let opened: MediaStreamTrack[] = [];
let stop = () => {};

const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
const text = (words: string) => expect.element(page.getByText(words, { exact: true }));
const hasFilmed = () => expect.element(page.getByText(/^[1-9]с \/ 60с$/)).toBeVisible();
const notes = () => {
  const messages = useSession.getState().messages[conversationKey(ME, PEER)] ?? [];
  return messages.filter(({ mediaKind }) => mediaKind === 'videonote');
};
const allClosed = () => expect.poll(() => opened.every(isEnded)).toBe(true);
const isEnded = ({ readyState }: MediaStreamTrack) => readyState === 'ended';
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(async () => {
  await preparePage();
  fillChat(makeMessages(0, 20));
  opened = [];
  const open = mediaDevices.getUserMedia.bind(mediaDevices);
  vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(async (constraints = {}) => {
    const { video } = constraints;
    // A busy machine takes long for large pictures.
    const small = typeof video === 'object' && { ...video, width: 320, height: 240 };
    const stream = await open({ ...constraints, video: small });
    opened.push(...stream.getTracks());
    return stream;
  });
  stop = drawChat();
});
afterEach(() => {
  stop();
  textOutbox().dropChat(PEER);
  vi.restoreAllMocks();
});

async function film(): Promise<void> {
  requestVideoNote();
  await press('Запись');
  await hasFilmed();
}

it('sends what was filmed, and closes camera and microphone', async () => {
  await film();
  expect(opened.map(({ kind }) => kind).toSorted()).toEqual(['audio', 'video']);
  await press('Пауза');
  await press('Продолжить');
  await press('Отправить');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(notes()).toMatchObject([{ receipt: 'sending', mime: 'video/webm' }]);
  await allClosed();
});

it.each([
  ['is cancelled', () => press('Отмена')],
  ['loses its chat', () => useSession.getState().setActive(null)],
])('sends nothing of a film that %s, and leaves nothing open', async (_, leave) => {
  await film();
  await leave();
  await allClosed();
  await pause(300);
  expect(notes()).toEqual([]);
});

it('rests while the window is put away', async () => {
  await film();
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  document.dispatchEvent(new Event('visibilitychange'));
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.element(page.getByRole('button', { name: 'Продолжить' })).toBeVisible();
});

it('sends what there is when camera and microphone are gone', async () => {
  await film();
  for (const track of opened) {
    track.stop();
    track.dispatchEvent(new Event('ended'));
  }
  await expect.element(page.getByText('Запись прервалась.')).toBeVisible();
  await press('Отправить');
  await expect.poll(notes).toMatchObject([{ receipt: 'sending' }]);
});

it('ends a film after a minute, in which pauses do not count', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const deliver = vi.fn();
  const owner = new AbortController();
  const minute = createNoteFilm(deliver);
  const seconds = () => minute.use.getState().seconds;
  minute.start(await mediaDevices.getUserMedia({ audio: true }), owner.signal);
  for (let frame = 0; frame < 30; frame++) await new Promise(requestAnimationFrame);
  vi.advanceTimersByTime(40_500);
  minute.togglePause();
  vi.advanceTimersByTime(60_000);
  expect(seconds()).toBe(40);
  minute.togglePause();
  vi.advanceTimersByTime(19_000);
  expect(seconds()).toBe(59);
  vi.advanceTimersByTime(1000);
  expect(seconds()).toBe(60);
  vi.useRealTimers();
  await vi.waitFor(() => expect(deliver).toHaveBeenCalledOnce());
  owner.abort();
  for (const track of opened) track.stop();
});

it('films without sound where there is no microphone, and says so', async () => {
  const open = vi.mocked(mediaDevices.getUserMedia).getMockImplementation();
  vi.mocked(mediaDevices.getUserMedia).mockImplementation(async (constraints) => {
    if (constraints?.audio) throw new DOMException('', 'NotFoundError');
    return open?.(constraints) as Promise<MediaStream>;
  });
  await film();
  await text('Микрофон недоступен. Запись будет без звука.').toBeVisible();
  await expect.element(page.getByRole('button', { name: 'Без звука' })).toBeDisabled();
});

it('says what to do about a camera that does not open, and tries again', async () => {
  const { getUserMedia } = mediaDevices;
  const open = vi.mocked(getUserMedia).getMockImplementation();
  vi.mocked(getUserMedia).mockRejectedValue(new DOMException('', 'NotReadableError'));
  requestVideoNote();
  await expect.element(page.getByRole('alert')).toHaveTextContent('Камера занята');
  await expect.element(page.getByRole('button', { name: 'Запись' })).toBeDisabled();
  vi.mocked(getUserMedia).mockImplementation((constraints) => open?.(constraints) as never);
  await press('Попробовать снова');
  await expect.element(page.getByRole('button', { name: 'Запись' })).toBeEnabled();
});

it.each([
  ['NotFoundError', '', false, 'Камера не найдена'],
  ['', 'Requested device not found', true, 'Вторая камера не ответила'],
  ['NotAllowedError', '', true, 'Нет доступа к камере. Разрешите'],
  ['NotReadableError', '', true, 'Вторая камера не ответила'],
  ['OverconstrainedError', 'some English words', false, 'Нет доступа к камере или микрофону'],
  ['OverconstrainedError', '', true, 'Не удалось сменить камеру'],
])('explains "%s%s" (flipping: %s)', (name, message, isFlipping, words) => {
  expect(cameraErrorText(new DOMException(message, name), isFlipping)).toContain(words);
});

/** The rear camera of a phone, which keeps what it was asked for. */
function usePhoneCamera(canTurn: boolean) {
  const asked: MediaTrackConstraints[] = [];
  const facing = { now: 'environment' };
  const open = vi.mocked(mediaDevices.getUserMedia).getMockImplementation();
  vi.mocked(mediaDevices.getUserMedia).mockImplementation(async (constraints) => {
    const stream = (await open?.(constraints)) as MediaStream;
    const { video } = constraints ?? {};
    if (typeof video !== 'object') return stream;
    asked.push(video);
    const wanted = video.facingMode as ConstrainDOMStringParameters;
    facing.now = String(wanted.exact ?? wanted.ideal);
    const [track] = stream.getVideoTracks();
    const abilities = { torch: true, zoom: { min: 1, max: 5, step: 0.1 } };
    Object.assign(track as MediaStreamTrack, {
      getCapabilities: () => abilities,
      getSettings: () => ({ facingMode: facing.now }),
      async applyConstraints(changes: MediaTrackConstraints) {
        asked.push(changes);
        if (changes.facingMode && !canTurn) throw new DOMException('', 'OverconstrainedError');
      },
    });
    return stream;
  });
  return asked;
}

/** Moves one finger over the picture. */
function drag(dx: number, dy: number): void {
  const stage = document.querySelector('.note-stage .pile') as HTMLElement;
  stage.setPointerCapture = () => {};
  const send = (type: string, share: number) =>
    stage.dispatchEvent(
      new PointerEvent(type, {
        bubbles: true,
        pointerId: 7,
        clientX: 300 + dx * share,
        clientY: 300 + dy * share,
      }),
    );
  send('pointerdown', 0);
  for (const share of [0.5, 1]) send('pointermove', share);
  send('pointerup', 1);
}

it('uses the torch, the zoom and both cameras of a phone', async () => {
  const asked = usePhoneCamera(false);
  requestVideoNote();
  await text('0с').toBeVisible();
  expect(asked).toMatchObject([{ facingMode: { ideal: 'environment' }, frameRate: { ideal: 30 } }]);
  await press('Вспышка');
  await vi.waitFor(() => expect(asked[1]?.advanced).toEqual([{ torch: true }]));
  drag(0, -110);
  await text('3.0x').toBeVisible();
  await vi.waitFor(() => expect(asked.at(-1)?.advanced).toEqual([{ torch: true, zoom: 3 }]));
  await text('3.0x').not.toBeInTheDocument();

  const preview = () => document.querySelector('.note-stage .pile')?.className;
  drag(50, 0);
  expect(preview()).toBe('pile');
  drag(70, 0);
  await expect.poll(preview).toBe('pile mirrored');
  const last = opened.find(({ kind }) => kind === 'video') as MediaStreamTrack;
  drag(-70, 0);
  await text('Камера…').toBeVisible();
  await expect.poll(() => asked.at(-1)).toMatchObject({ facingMode: { exact: 'user' } });
  await text('0с / 60с').toBeVisible();
  expect(isEnded(last)).toBe(true);

  await press('Запись');
  await press('Поменять');
  await expect.element(page.getByText('Во время записи камеру поменять нельзя')).toBeVisible();
  await hasFilmed();
  await press('Отправить');
  await expect.poll(notes).toHaveLength(1);
  await allClosed();
});

it('turns a camera round in the middle of a film where the phone can do that', async () => {
  const asked = usePhoneCamera(true);
  requestVideoNote();
  await press('Запись');
  await press('Поменять');
  await expect.poll(() => asked.at(-1)).toMatchObject({ facingMode: { exact: 'user' } });
  await hasFilmed();
  expect(opened).toHaveLength(2);
});

it('opens the chosen camera', async () => {
  useSettings.getState().patch({ videoInputId: 'chosen' });
  requestVideoNote();
  await expect
    .poll(() => vi.mocked(mediaDevices.getUserMedia).mock.lastCall)
    .toMatchObject([{ video: { deviceId: { ideal: 'chosen' } } }]);
  useSettings.getState().resetMediaToSystemDefault();
});
