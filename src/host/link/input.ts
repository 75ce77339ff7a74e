import type { DesktopCapturer, Display, Point, Rectangle } from 'electron';
import type { LinkScreen } from '../../common/bridge';
import { isAllowedLinkKey } from '../../common/link-keys';
import { isRecord } from '../../common/record';
import { screenName } from '../screen-name';
import type { PageHandlers } from '../serve-bridge';
import { hostSystem } from '../windows/system';
import { type Control, takeControl } from './control';
import type { ButtonAction, InputOrder } from './held-input';
import { startInputProcess } from './input-process';
import { displayOf } from './screens';

interface LinkInputOptions {
  getSources: DesktopCapturer['getSources'];
  getDisplays: () => Pick<Display, 'id' | 'bounds'>[];
  /** Displays are listed in units that are scaled for each; input takes the pixels of the whole desktop. */
  toPixels: (point: Point) => Point;
}

/**
 * Lets a page move pointer and keys of this computer, for somebody far away: only on the screen that it
 * has chosen, only while control is on, and only as long as the page is there.
 */
export function createLinkInput(options: LinkInputOptions) {
  const { getSources, getDisplays, toPixels } = options;
  let chosen: { page: AbortSignal; rectangle: Rectangle | null } | null = null;
  let armed: { page: AbortSignal; control: Control } | null = null;
  /** Everything is let go when it settles. */
  let letGo: Promise<unknown> = Promise.resolve();

  async function listScreens() {
    const size = { width: 1, height: 1 };
    const sources = await getSources({ types: ['screen'], thumbnailSize: size }).catch(() => []);
    const displays = getDisplays();
    const screens = sources.filter(({ id }) => id.startsWith('screen:'));
    return screens.map((source): LinkScreen => {
      const bounds = displayOf(source, screens, displays)?.bounds ?? null;
      return { id: source.id, name: screenName(source.name), bounds };
    });
  }

  function disarm(): void {
    if (!armed) return;
    armed.page.removeEventListener('abort', disarm);
    letGo = Promise.all([letGo, armed.control.end()]);
    armed = null;
  }

  return {
    handlers: {
      linkScreens: listScreens,

      async linkUseScreen(page, sourceId) {
        if (typeof sourceId !== 'string') return false;
        // Until it is found nothing is injected, not even what lets go. Of two choices the later counts.
        armed?.control.letGo();
        const choice = { page, rectangle: null as Rectangle | null };
        chosen = choice;
        const screen = (await listScreens()).find(({ id }) => id === sourceId);
        if (screen?.bounds) choice.rectangle = wholeRectangle(screen.bounds);
        return Boolean(screen?.bounds);
      },

      async linkArm(page, on) {
        if (on !== true || hostSystem() !== 'win32' || page.aborted) {
          disarm();
          return false;
        }
        if (armed?.page !== page) {
          disarm();
          armed = { page, control: takeControl(startInputProcess) };
          page.addEventListener('abort', disarm);
        }
        const mine = armed;
        const isReady = await mine.control.ready;
        if (armed !== mine) return false;
        if (!isReady) disarm();
        return isReady;
      },

      linkInput(page, event) {
        if (armed?.page !== page || chosen?.page !== page || !chosen.rectangle) return false;
        const order = isRecord(event) ? readOrder(event, chosen.rectangle, toPixels) : null;
        return order !== null && armed.control.inject(order);
      },
    } satisfies PageHandlers<'linkScreens' | 'linkUseScreen' | 'linkArm' | 'linkInput'>,

    disarm,
    settled: () => letGo,
  };
}

function wholeRectangle({ x, y, width, height }: Rectangle): Rectangle | null {
  if (width < 2 || height < 2) return null;
  const [left, top] = [Math.round(x), Math.round(y)];
  return { x: left, y: top, width: Math.round(width), height: Math.round(height) };
}

/** What a page wants, if it may want that. */
function readOrder(
  { op, x, y, b, vk, down }: Record<string, unknown>,
  rectangle: Rectangle,
  toPixels: (point: Point) => Point,
): InputOrder | null {
  if (op === 'key') {
    return isAllowedLinkKey(vk) && typeof down === 'boolean' ? { op, vk, down } : null;
  }
  if (typeof x !== 'number' || typeof y !== 'number') return null;
  const point = { x: Math.round(x), y: Math.round(y) };
  if (!isInside(point, rectangle)) return null;
  if (op === 'move') return { op, ...toPixels(point), b: 0 };
  return op === 'click' && isButtonAction(b) ? { op, ...toPixels(point), b } : null;
}

function isInside({ x, y }: Point, { x: left, y: top, width, height }: Rectangle): boolean {
  return x >= left && y >= top && x < left + width && y < top + height;
}

function isButtonAction(value: unknown): value is ButtonAction {
  return value === 1 || value === 2 || value === 3 || value === 4;
}
