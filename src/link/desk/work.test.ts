import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getBridge, installSubstitutes } from '../../bridge/bridge';
import type { UnsavedFile } from '../../common/bridge';
import { bytesToBase64 } from '../../common/bytes';
import type { LinkRole } from '../state';
import { NO_DESK, useDeskState } from '../state';
import type { Desk } from './desk';
import type { DeskMessage } from './messages';
import { DeskWork } from './work';

const [FIRST, SECOND] = ['screen:0:0', 'screen:1:0'];
const BOUNDS = { x: 0, y: 0, width: 101, height: 101 };

let life: AbortController;
let sent: DeskMessage[];
/** What the host was asked for, and how it answers to control. */
let asked: unknown[];
let arm: (on: boolean) => Promise<boolean>;
let clipboard: string;

beforeEach(() => {
  life = new AbortController();
  [sent, asked, clipboard] = [[], [], 'пароль'];
  arm = async (on) => on;
  const note = <Answer>(answer: Answer) => {
    return async (...args: unknown[]) => {
      asked.push(args[0]);
      return answer;
    };
  };
  installSubstitutes({
    linkScreens: async () => [
      { id: FIRST, name: 'Экран 1', bounds: BOUNDS },
      { id: SECOND, name: 'Экран 2', bounds: null },
    ],
    linkUseScreen: note(true),
    linkInput: note(true),
    linkArm: (on) => {
      asked.push(on);
      return arm(on);
    },
    clipboardReadText: async () => clipboard,
    clipboardWriteText: async (text) => {
      clipboard = text;
      return true;
    },
  });
  vi.spyOn(navigator.mediaDevices, 'getDisplayMedia').mockImplementation(async () => {
    const canvas = document.createElement('canvas');
    canvas.getContext('2d');
    return canvas.captureStream();
  });
});
afterEach(() => {
  life.abort();
  useDeskState.setState(NO_DESK);
  installSubstitutes({});
  vi.restoreAllMocks();
  vi.useRealTimers();
});

function makeWork(role: LinkRole, drain = async () => true) {
  const desk = {
    engine: { replaceVideo: async () => true, tuneSenders: async () => {} },
    send: (message: DeskMessage) => sent.push(message) > 0,
    drain,
  } as unknown as Desk;
  return new DeskWork(role, desk, life.signal);
}

/** This computer is seen, and moved. */
async function makeVisited() {
  const work = makeWork('host');
  const { screen } = work;
  if (!screen) throw new Error('nothing to show');
  await screen.begin(true);
  expect(useDeskState.getState()).toMatchObject({ watching: FIRST, control: 'on' });
  [sent, asked] = [[], []];
  return { work, screen };
}

const kinds = () => sent.map((message) => (message.t === 'arm' ? message.on : message.t));
const control = () => useDeskState.getState().control;
const press: DeskMessage = { t: 'ptr', x: 0.5, y: 0.5, b: 1 };

it('lets each side say only what is its own business', async () => {
  const { work } = await makeVisited();
  const before = useDeskState.getState();
  work.take({ t: 'mons', items: [{ id: SECOND, name: 'Чужой' }] });
  work.take({ t: 'watching', id: SECOND });
  work.take({ t: 'arm', on: false });
  work.take({ t: 'watch', id: 'screen:7:0' });
  expect(useDeskState.getState()).toBe(before);
  work.take(press);
  expect(asked).toEqual([{ op: 'click', x: 50, y: 50, b: 1 }]);

  asked = [];
  const watcher = makeWork('watch');
  for (const message of [press, { t: 'watch', id: FIRST }] as const) watcher.take(message);
  watcher.take({ t: 'key', code: 'KeyA', down: true });
  expect(asked).toEqual([]);
});

it('obeys the last wish of whoever switches control on and off', async () => {
  const { screen, work } = await makeVisited();
  await screen.setControl(false);
  work.take(press);
  const answers: ((isArmed: boolean) => void)[] = [];
  arm = (on) => (on ? new Promise((resolve) => answers.push(resolve)) : Promise.resolve(false));
  const wishes = [true, false, true].map((isOn) => screen.setControl(isOn));
  expect(control()).toBe('waiting');
  // The host ends the first attempt with the second wish.
  answers[0]?.(false);
  await Promise.resolve();
  expect(control()).toBe('waiting');
  answers[1]?.(true);
  expect(await Promise.all(wishes)).toEqual([null, null, null]);
  expect(control()).toBe('on');
  expect(asked).toEqual([false, true, false, true]);
  expect(kinds()).toEqual([false, true]);
});

it('holds nothing while the path is lost, and goes on when it is back', async () => {
  const { screen } = await makeVisited();
  screen.followPath(false);
  expect([control(), asked]).toEqual(['waiting', [false]]);
  screen.followPath(true);
  await vi.waitFor(() => expect(control()).toBe('on'));
  screen.followPath(false);
  await screen.setControl(false);
  screen.followPath(true);
  expect([control(), asked.at(-1)]).toEqual(['off', false]);
});

it('gives no control over a monitor whose edges nobody knows', async () => {
  const { screen, work } = await makeVisited();
  expect(await screen.share(SECOND)).toContain('Края монитора не совпали');
  expect([control(), asked.at(-1)]).toEqual(['off', false]);
  expect(await screen.setControl(true)).toContain('Края монитора не совпали');
  work.take(press);
  expect(asked.at(-1)).toBe(false);
});

it('shares what is copied while control is on, and says when that is too long', async () => {
  vi.useFakeTimers();
  const { screen, work } = await makeVisited();
  const news = () => useDeskState.getState().news?.text ?? '';
  const copy = async (text: string) => {
    clipboard = text;
    await vi.advanceTimersByTimeAsync(1_000);
  };
  await copy('рецепт');
  clipboard = 'сразу';
  work.clipboard.hurry();
  await vi.advanceTimersByTimeAsync(0);
  expect(sent.at(-1)).toEqual({ t: 'clip', text: 'сразу' });
  await copy('a'.repeat(16_000));
  expect(news()).toContain('слишком длинный');
  work.take({ t: 'clip', text: 'a\nb' });
  await vi.advanceTimersByTimeAsync(0);
  expect(clipboard).toBe('a\nb');
  // As Windows gives it back.
  await copy('a\r\nb');
  await screen.setControl(false);
  await copy('пароль');
  work.take({ t: 'clip', text: 'поздно' });
  expect(clipboard).toBe('пароль');
  expect(sent.filter(({ t }) => t === 'clip')).toHaveLength(2);
});

it('keeps what was copied before, also where the clipboard takes nothing new', async () => {
  vi.useFakeTimers();
  installSubstitutes({ ...getBridge(), clipboardWriteText: async () => true });
  const { work } = await makeVisited();
  await vi.advanceTimersByTimeAsync(1_000);
  work.take({ t: 'clip', text: 'чужое' });
  await vi.advanceTimersByTimeAsync(3_000);
  expect([clipboard, sent]).toEqual(['пароль', []]);
});

it('changes the monitor once, however often that is asked for', async () => {
  const { work } = await makeVisited();
  for (let time = 0; time < 50; time++) {
    for (const id of [SECOND, FIRST, SECOND]) work.take({ t: 'watch', id });
  }
  await vi.waitFor(() => expect(useDeskState.getState().watching).toBe(SECOND));
  expect(kinds().filter((kind) => kind === 'watching')).toHaveLength(1);
});

it('shows another monitor to whoever may only look when somebody here agrees', async () => {
  const { screen, work } = await makeVisited();
  await screen.setControl(false);
  work.take({ t: 'watch', id: SECOND });
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(useDeskState.getState().watching).toBe(FIRST);
  const question = document.querySelector<HTMLElement>('[data-topic="link-monitor"] button');
  expect(question?.textContent).toContain('«Экран 2»');
  question?.click();
  await vi.waitFor(() => expect(useDeskState.getState().watching).toBe(SECOND));
});

it('asks about no more files once the visitor has gone and the user wants none', async () => {
  const answers: ((answer: UnsavedFile) => void)[] = [];
  const fileSaveOpen = vi.fn(() => new Promise<UnsavedFile>((resolve) => answers.push(resolve)));
  const others = { fileSaveWrite: vi.fn(), fileSaveFinish: vi.fn(), fileSaveCancel: vi.fn() };
  installSubstitutes({ fileSaveOpen, ...others });
  const work = makeWork('files');
  for (const id of ['first1', 'second', 'third1', 'fourth']) {
    work.take({ t: 'file', id, name: id, size: 1 });
    work.take({ t: 'chunk', id, i: 0, b64: 'QQ==' });
    work.take({ t: 'file-end', id, n: 1 });
  }
  for (const asked of [1, 2]) {
    await vi.waitFor(() => expect(answers).toHaveLength(asked));
    if (asked === 2) life.abort();
    answers.at(-1)?.({ ok: false, canceled: true });
  }
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(answers).toHaveLength(2);
});

it('says of each file that it was not sent when the channel closes on the way', async () => {
  let room = 4;
  const { sendFile } = makeWork('files', async () => room-- > 0);
  const file = new File([new Uint8Array(50_000)], 'a.txt');
  const waiting = new File([new Uint8Array(9)], 'c.txt');
  const answers = Promise.all([sendFile(file), sendFile(waiting)]);
  await vi.waitFor(() => expect(useDeskState.getState().files).toHaveLength(2));
  for (const [i, name] of ['a.txt', 'c.txt'].entries()) expect((await answers)[i]).toContain(name);
  expect(sent.map(({ t }) => t)).toEqual(['file', 'chunk', 'chunk', 'file']);
  const unsent = { note: 'Файл не отправлен.' };
  expect(useDeskState.getState().files).toMatchObject([unsent, unsent]);
  expect(await sendFile(new File([], 'b.txt'))).toBe('Файл пустой или больше 100 МБ');
});

it('sends no more of a file that the user doesn’t want to send any more', async () => {
  const { sendFile } = makeWork('files', async () => {
    const { files } = useDeskState.getState();
    if (sent.length === 3) for (const { stop } of files) stop?.();
    return true;
  });
  const [file, waiting] = [50_000, 9].map((size) => new File([new Uint8Array(size)], 'a.txt'));
  expect(await Promise.all([sendFile(file as File), sendFile(waiting as File)])).toEqual([
    null,
    null,
  ]);
  expect(sent.map(({ t }) => t)).toEqual(['file', 'chunk', 'chunk', 'file-end']);
  // By this the other side knows that it isn't whole.
  expect(sent.at(-1)).toMatchObject({ n: 2 });
});

it('keeps a file only when all of it has come', () => {
  const work = makeWork('files');
  const chunk = (id: string, i: number, size: number) => {
    return { t: 'chunk', id, i, b64: bytesToBase64(new Uint8Array(size)) } as const;
  };
  const arrive = (id: string, size: number, ...chunks: [number, number][]) => {
    work.take({ t: 'file', id, name: id, size });
    for (const [i, bytes] of chunks) work.take(chunk(id, i, bytes));
    work.take({ t: 'file-end', id, n: Math.ceil(size / 9_000) });
    return useDeskState.getState().files.at(-1)?.note;
  };
  expect(arrive('missing', 27_000, [0, 9_000], [2, 9_000])).toBe('Файл пришёл не целиком.');
  expect(arrive('shorter', 9_001, [0, 9_000], [1, 2])).toBe('Файл пришёл битым.');
  for (const id of ['large1', 'large2', 'large3', 'large4', 'large5', 'large6']) {
    work.take({ t: 'file', id, name: id, size: 100 * 1024 * 1024 });
  }
  const last = () => useDeskState.getState().files.at(-1)?.note;
  expect(last()).toBe('Файл не принят: вместе больше 512 МБ.');
  for (let i = 0; i < 100; i++) work.take({ t: 'file', id: `small${i}`, name: 'small', size: 1 });
  expect(last()).toBe('Файл не принят: слишком много сразу.');
});
