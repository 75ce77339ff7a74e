import { linkVirtualKey } from '../../common/link-keys';
import type { InputMessage, UnitPoint } from './input';

/** Left and right; any other button is a left one. The next number lets go. */
type Button = 1 | 3;

/** By the browser's number of a button, what says among the pressed ones that it is down. */
const BUTTON_BITS = [1, 4, 2, 8, 16];

const MODIFIERS = ['Shift', 'Control', 'Alt', 'Meta'];

/**
 * Sends what the user does on the picture to the computer that it shows. Whatever is down goes up as soon
 * as the picture loses the focus, and when this ends: nobody over there could let go of it.
 */
export function followHands(
  picture: HTMLVideoElement,
  send: (message: InputMessage) => void,
): () => void {
  const end = new AbortController();
  const view = picture.ownerDocument.defaultView ?? window;
  const buttons = new Set<Button>();
  const keys = new Set<string>();
  let lastPoint: UnitPoint = { x: 0, y: 0 };
  /** The newest move waits for the next frame. */
  let frame = 0;

  function find({ clientX, clientY }: PointerEvent): UnitPoint | null {
    const { videoWidth, videoHeight } = picture;
    const box = picture.getBoundingClientRect();
    const point = viewPointToUnit(clientX, clientY, box, videoWidth, videoHeight);
    if (point) lastPoint = point;
    return point;
  }

  function followPointer(event: PointerEvent): void {
    const point = find(event);
    // A second button comes as a move that names it.
    if (event.button >= 0) followButton(event, point !== null);
    else if (point && !frame) {
      frame = view.requestAnimationFrame(() => {
        frame = 0;
        send({ t: 'ptr', ...lastPoint, b: 0 });
      });
    }
  }

  function followButton(event: PointerEvent, isOnPicture: boolean): void {
    const button = event.button === 2 ? 3 : 1;
    const isDown = (event.buttons & (BUTTON_BITS[event.button] ?? 0)) !== 0;
    if (!isDown) release(button);
    else if (isOnPicture && !buttons.has(button)) {
      picture.focus({ preventScroll: true });
      capture(event.pointerId);
      matchModifiers(event);
      buttons.add(button);
      sendButton(button);
    }
  }

  /** Also where the pointer has left the picture. */
  function release(button: Button): void {
    if (buttons.delete(button)) sendButton(button === 1 ? 2 : 4);
  }

  function sendButton(b: 1 | 2 | 3 | 4): void {
    // It brings the pointer along, and an older move would take it back.
    view.cancelAnimationFrame(frame);
    frame = 0;
    send({ t: 'ptr', ...lastPoint, b });
  }

  function capture(pointerId: number): void {
    try {
      picture.setPointerCapture(pointerId);
    } catch {
      // It has been lifted already.
    }
  }

  function followKey(event: KeyboardEvent): void {
    if (event.target !== picture) return;
    // Escape, too, belongs to the other computer, and closes nothing here.
    event.preventDefault();
    event.stopPropagation();
    const { code, key, type } = event;
    if (type === 'keyup') {
      // While Command is down, macOS doesn't tell which other keys go up.
      if (key === 'Meta') letGoOfKeys();
      else turnKey(code, false);
      return;
    }
    if (!MODIFIERS.includes(key)) matchModifiers(event);
    turnKey(code, true);
  }

  function turnKey(code: string, down: boolean): void {
    if (linkVirtualKey(code) === null || (!down && !keys.has(code))) return;
    if (down) keys.add(code);
    else keys.delete(code);
    send({ t: 'key', code, down });
  }

  /** They may have gone up or down while another window had the focus. */
  function matchModifiers(event: PointerEvent | KeyboardEvent): void {
    if (event.getModifierState('AltGraph')) return;
    for (const name of MODIFIERS) {
      const down = [`${name}Left`, `${name}Right`].filter((code) => keys.has(code));
      if (!event.getModifierState(name)) for (const code of down) turnKey(code, false);
      else if (down.length === 0) turnKey(`${name}Left`, true);
    }
  }

  function letGoOfKeys(): void {
    for (const code of keys) turnKey(code, false);
  }

  function letGo(): void {
    for (const button of buttons) release(button);
    letGoOfKeys();
  }

  const { signal } = end;
  for (const type of ['pointerdown', 'pointermove', 'pointerup'] as const) {
    picture.addEventListener(type, followPointer, { signal });
  }
  for (const type of ['pointercancel', 'blur']) picture.addEventListener(type, letGo, { signal });
  // Before anything else that listens for keys.
  for (const type of ['keydown', 'keyup'] as const) {
    view.addEventListener(type, followKey, { capture: true, signal });
  }

  return () => {
    end.abort();
    view.cancelAnimationFrame(frame);
    letGo();
  };
}

/** Where a point of the window lies in the video, which is centred in its element without being cut. */
export function viewPointToUnit(
  clientX: number,
  clientY: number,
  box: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>,
  videoWidth: number,
  videoHeight: number,
): UnitPoint | null {
  if (Math.min(box.width, box.height, videoWidth, videoHeight) < 2) return null;
  const scale = Math.min(box.width / videoWidth, box.height / videoHeight);
  const [width, height] = [videoWidth * scale, videoHeight * scale];
  const x = (clientX - box.left - (box.width - width) / 2) / width;
  const y = (clientY - box.top - (box.height - height) / 2) / height;
  return x >= 0 && x <= 1 && y >= 0 && y <= 1 ? { x, y } : null;
}
