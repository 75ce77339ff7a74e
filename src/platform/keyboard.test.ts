import { expect, it, vi } from 'vitest';
import { startPhone } from '../bridge/testing/phone';
import { initScreenInsets } from './insets';
import { initKeyboardHandling } from './keyboard';
import { createSwipeDetector } from './swipe';

const root = document.documentElement;

it('marks the page while a keyboard takes its height, and writes what is left', async () => {
  const phone = startPhone({ Keyboard: {} });
  const viewport = Object.assign(new EventTarget(), { height: 0, offsetTop: 0, scale: 1 });
  const full = window.innerHeight;
  vi.spyOn(window, 'visualViewport', 'get').mockReturnValue(viewport as never);
  const write = vi.spyOn(root.style, 'setProperty');
  const isOpen = () => document.body.classList.contains('kb-open');
  const see = (change: Partial<typeof viewport>) => {
    Object.assign(viewport, change);
    viewport.dispatchEvent(new Event('resize'));
  };
  viewport.height = full;
  initKeyboardHandling();
  initKeyboardHandling();
  expect(root.style.getPropertyValue('--app-h')).toBe(`${full}px`);

  see({ height: full - 80 });
  expect(isOpen()).toBe(false);
  see({ height: full - 81 });
  expect(isOpen()).toBe(true);
  see({ height: full - 200 });
  // Not before the keyboard has risen, and then only the last height.
  expect(root.style.getPropertyValue('--app-h')).toBe(`${full - 80}px`);
  await vi.waitFor(() => expect(root.style.getPropertyValue('--app-h')).toBe(`${full - 200}px`));
  see({ height: full });
  see({});
  expect(isOpen()).toBe(false);
  // Somebody looks closer, and nothing is covered.
  see({ height: full / 2, scale: 2 });
  expect(isOpen()).toBe(false);
  expect(write.mock.calls.map(([, height]) => height)).toEqual(
    [full, full - 80, full - 200, full].map((height) => `${height}px`),
  );

  phone.emit('Keyboard', 'keyboardWillShow');
  expect(isOpen()).toBe(true);
  phone.emit('Keyboard', 'keyboardDidHide');
  expect(isOpen()).toBe(false);
  phone.stop();
});

it("keeps clear of the phone's bars, and believes no report of bars without a size", async () => {
  let report: object | null = null;
  const phone = startPhone({ KeepAlive: { screenInsets: () => report } });
  initScreenInsets();
  const seen: string[] = [];
  for (report of [
    { top: 0, bottom: 24 },
    { top: 30, bottom: 'many', left: 2 },
    { top: 0, bottom: 0, left: 9 },
  ]) {
    window.dispatchEvent(new Event('resize'));
    await new Promise((resolve) => setTimeout(resolve, 50));
    const sides = ['top', 'bottom', 'left'].map((side) => `--sys-${side}`);
    seen.push(sides.map((name) => root.style.getPropertyValue(name)).join());
  }
  phone.stop();
  expect(seen).toEqual(['0px,24px,0px', '30px,0px,2px', '30px,0px,2px']);
});

it.each([
  [61, 40, ['right']],
  [61, 41, []],
  [60, 0, []],
  [-90, 10, ['left']],
])('takes a move of %i, %i for %j', (x, y, expected) => {
  const seen: string[] = [];
  const swipe = createSwipeDetector({ onSwipe: (direction) => seen.push(direction) });
  swipe.start({ clientX: 100, clientY: 100 });
  swipe.move({ clientX: 100 + x, clientY: 100 + y });
  swipe.move({ clientX: 100 + x, clientY: 100 + y });
  expect(seen).toEqual(expected);
});
