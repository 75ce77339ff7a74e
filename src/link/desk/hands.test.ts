import { afterEach, beforeEach, expect, it } from 'vitest';
import { userEvent } from 'vitest/browser';
import { followHands, viewPointToUnit } from './hands';
import { type InputMessage, inputEventOf, unitToScreenPoint } from './input';

const LETTERS = 'абвгдеёжзийклмнопрстуфхцчшщъыьэюя';

let picture: HTMLVideoElement;
let sent: string[];
let stop: () => void;

beforeEach(async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 1600, height: 900 });
  const paint = canvas.getContext('2d');
  picture = Object.assign(document.createElement('video'), {
    srcObject: canvas.captureStream(),
    muted: true,
    tabIndex: 0,
  });
  picture.style.cssText = 'position: fixed; left: 10px; top: 0; width: 400px; height: 400px';
  document.body.append(picture);
  const playing = picture.play();
  paint?.fillRect(0, 0, 1600, 900);
  await playing;
  sent = [];
  stop = followHands(picture, (message) => sent.push(textOf(message)));
});
afterEach(() => {
  stop();
  document.body.replaceChildren();
});

/** As "KeyA down", and "0.5 0.5 1" for a button in the middle. */
function textOf(message: InputMessage): string {
  if (message.t === 'key') return `${message.code} ${message.down ? 'down' : 'up'}`;
  return [message.x.toFixed(1), message.y.toFixed(1), message.b].join(' ');
}

function point(type: string, x: number, y: number, init: PointerEventInit = {}): void {
  const place = { clientX: 10 + x, clientY: y, button: -1, bubbles: true };
  picture.dispatchEvent(new PointerEvent(`pointer${type}`, { ...place, ...init }));
}

const LEFT = { button: 0, buttons: 1 };
const frame = () => new Promise(requestAnimationFrame);

it('sends one move for each frame, and none after a click that came later', async () => {
  for (let x = 0; x <= 400; x += 4) point('move', x, 200);
  await frame();
  point('move', 40, 200);
  point('down', 200, 200, LEFT);
  await frame();
  expect(sent).toEqual(['1.0 0.5 0', '0.5 0.5 1']);
});

it('knows both buttons, takes any other for the left one, and leaves the bars alone', () => {
  point('down', 200, 50, LEFT);
  point('move', 200, 200, { buttons: 1 });
  expect(sent).toEqual([]);
  point('down', 200, 200, { button: 1, buttons: 4 });
  point('move', 200, 200, { button: 2, buttons: 6 });
  point('move', 200, 200, { button: 2, buttons: 4 });
  point('up', 900, 200, { button: 1, buttons: 0 });
  expect(sent).toEqual(['0.5 0.5 1', '0.5 0.5 3', '0.5 0.5 4', '0.5 0.5 2']);
});

it('sends the keys that both sides know, and keeps them from the page', async () => {
  let heard = 0;
  const count = () => heard++;
  document.addEventListener('keydown', count, { capture: true });
  picture.focus();
  await userEvent.keyboard('{Escape}[KeyA]');
  for (const code of ['Numpad1', '', 'constructor']) {
    picture.dispatchEvent(new KeyboardEvent('keydown', { code, bubbles: true }));
  }
  document.removeEventListener('keydown', count, { capture: true });
  expect(sent).toEqual(['Escape down', 'Escape up', 'KeyA down', 'KeyA up']);
  expect(heard).toBe(0);
});

it('lets go of everything when the picture loses the focus, and when it ends', async () => {
  const field = document.body.appendChild(document.createElement('input'));
  point('down', 200, 200, LEFT);
  await userEvent.keyboard('{Alt>}{Tab>}');
  sent = [];
  field.focus();
  expect(sent).toEqual(['0.5 0.5 2', 'AltLeft up', 'Tab up']);
  await userEvent.keyboard('{/Tab}{/Alt}a');
  expect(field.value).toBe('a');
  point('down', 200, 200, LEFT);
  sent = [];
  stop();
  point('up', 200, 200, { button: 0 });
  expect(sent).toEqual(['0.5 0.5 2']);
});

it('knows which keys are really down when the focus comes back', async () => {
  point('down', 200, 200, { ...LEFT, ctrlKey: true });
  point('up', 200, 200, { button: 0 });
  point('down', 200, 200, LEFT);
  expect(sent.filter((one) => one.startsWith('C'))).toEqual(['ControlLeft down', 'ControlLeft up']);
});

it('has a key for each letter and mark of a Russian text', () => {
  const letters = [
    ...['KeyF', 'Comma', 'KeyD', 'KeyU', 'KeyL', 'KeyT', 'Backquote', 'Semicolon', 'KeyP', 'KeyB'],
    ...['KeyQ', 'KeyR', 'KeyK', 'KeyV', 'KeyY', 'KeyJ', 'KeyG', 'KeyH', 'KeyC', 'KeyN', 'KeyE'],
    ...['KeyA', 'BracketLeft', 'KeyW', 'KeyX', 'KeyI', 'KeyO', 'BracketRight', 'KeyS', 'KeyM'],
    ...['Quote', 'Period', 'KeyZ'],
  ];
  expect(new Set(letters).size).toBe(LETTERS.length);
  const shown = { x: 0, y: 0, width: 100, height: 100 };
  for (const code of [...letters, 'Slash', 'Minus', 'Equal', 'Backslash', 'F12', 'Digit0']) {
    expect(inputEventOf({ t: 'key', code, down: true }, shown), code).not.toBeNull();
  }
  expect(inputEventOf({ t: 'key', code: 'constructor', down: true }, shown)).toBeNull();
});

it.each([
  [
    { x: 1, y: 1 },
    { x: 1920, y: 0, width: 1280, height: 1024 },
    { x: 3199, y: 1023 },
  ],
  [
    { x: 0.5, y: 0.5 },
    { x: 0, y: 0, width: 1920, height: 1080 },
    { x: 960, y: 540 },
  ],
  [
    { x: 0, y: 1 },
    { x: -1920, y: -20, width: 1920, height: 1080 },
    { x: -1920, y: 1059 },
  ],
  [{ x: 0, y: 0 }, { x: 0, y: 0, width: 1, height: 1080 }, null],
  [{ x: 1.01, y: 0 }, { x: 0, y: 0, width: 1920, height: 1080 }, null],
  [{ x: Number.NaN, y: 0 }, { x: 0, y: 0, width: 1920, height: 1080 }, null],
])('finds %j on the screen %j', (unit, shown, found) => {
  expect(unitToScreenPoint(unit, shown)).toEqual(found);
});

it.each([
  [400, 400, { x: 0.5, y: 0.5 }],
  [400, 100, null],
  [0, 175, { x: 0, y: 0 }],
])('finds %d %d in a picture that is 175 lower than its element', (x, y, found) => {
  const box = { left: 0, top: 0, width: 800, height: 800 };
  expect(viewPointToUnit(x, y, box, 1600, 900)).toEqual(found);
  expect(viewPointToUnit(x, y, box, 0, 0)).toBeNull();
});
