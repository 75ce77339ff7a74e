/*
 * Tries the menu in a real browser, first as a popup and then as a sheet. Small components open it
 * the way a caller would, by a button that keeps the menu's place in state, and `open` waits until
 * it is visible. Choices land in `chosen`, while focus and items are read from the document, since
 * the menu is drawn in the body and not inside its opener.
 */
import { type ReactNode, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { ContextMenu, type MenuItem, MenuLabel } from './ContextMenu';
import '../platform/look.css';

let root: Root;
const chosen = vi.fn();

beforeEach(() => {
  const container = document.createElement('div');
  document.body.append(container);
  root = createRoot(container);
});

// The mobile mark sits on the document element and `chosen` outside the tests, so both would
// otherwise leak into the next one.
afterEach(() => {
  root.unmount();
  document.body.replaceChildren();
  delete document.documentElement.dataset.mobile;
  vi.restoreAllMocks();
  chosen.mockReset();
});

const item = (id: string, more: Partial<MenuItem> = {}): MenuItem => ({
  id,
  label: id,
  onClick: () => chosen(id),
  ...more,
});
/**
 * The destructive item stands first on purpose, so that the order on the screen shows whether the
 * menu has moved it.
 */
const ITEMS = [
  item('удалить', { danger: true }),
  item('ответить', { label: <MenuLabel icon="reply">ответить</MenuLabel> }),
  item('правка', { disabled: true }),
  item('копия'),
];

function Opener({ items = ITEMS, header }: { items?: MenuItem[]; header?: ReactNode }) {
  const [at, setAt] = useState<{ x: number; y: number } | null>(null);
  return (
    <>
      <button type="button" onClick={(event) => setAt({ x: event.clientX, y: event.clientY })}>
        меню
      </button>
      {at && <ContextMenu {...at} items={items} header={header} onClose={() => setAt(null)} />}
    </>
  );
}

/**
 * A menu whose item opens a second one, as happens when a choice leads to further choices.
 */
function Chain() {
  // 0 is no menu, 1 the first, 2 the second. An item's `onClick` runs before `onClose`, so the
  // first menu's `onClose` finds 2 and must leave it; setting 0 outright would close the second
  // menu at once.
  const [level, setLevel] = useState(0);
  const next = [item('дальше', { onClick: () => setLevel(2) })];
  return (
    <>
      <button type="button" onClick={() => setLevel(1)}>
        меню
      </button>
      {level === 1 && (
        <ContextMenu
          x={0}
          y={0}
          items={next}
          onClose={() => setLevel((now) => (now === 1 ? 0 : now))}
        />
      )}
      {level === 2 && <ContextMenu x={0} y={0} items={ITEMS} onClose={() => setLevel(0)} />}
    </>
  );
}

async function open(menu: ReactNode) {
  root.render(menu);
  await page.getByRole('button', { name: 'меню' }).click();
  await expect.element(page.getByRole('menu')).toBeVisible();
}
const menu = () => document.querySelector('[role=menu]');
const labels = () =>
  page
    .getByRole('menuitem')
    .elements()
    .map((node) => node.textContent);
const focused = () => document.activeElement?.textContent;

describe('as a popup', () => {
  it('puts the destructive items last and walks past the disabled ones by key', async () => {
    await open(<Opener />);
    // "удалить" moves from the first place to the last.
    expect(labels()).toEqual(['ответить', 'правка', 'копия', 'удалить']);
    expect(document.querySelectorAll('.context-menu-separator')).toHaveLength(1);
    expect(focused()).toBe('ответить');
    // From "ответить" the arrow steps over the disabled "правка" to "копия".
    await userEvent.keyboard('{ArrowDown}');
    expect(focused()).toBe('копия');
    await userEvent.keyboard('{ArrowDown}{Enter}');
    expect(chosen.mock.calls).toEqual([['удалить']]);
    expect(menu()).toBeNull();
    await expect.poll(focused).toBe('меню');
  });

  it('shows in high contrast which item has the focus', async () => {
    // Media emulation belongs to the page and not to the test, so it is taken back at the end.
    await cdp().send('Emulation.setEmulatedMedia', {
      features: [{ name: 'forced-colors', value: 'active' }],
    });
    await open(<Opener />);
    await userEvent.keyboard('{ArrowDown}');
    const rings = page
      .getByRole('menuitem')
      .elements()
      .filter((item) => getComputedStyle(item).outlineStyle !== 'none');
    // Exactly one item may have an outline, and it must be the focused one.
    expect(rings).toEqual([document.activeElement]);
    await cdp().send('Emulation.setEmulatedMedia', { features: [] });
  });

  it('closes on Escape, on Tab and on a press outside, but not on one inside', async () => {
    await open(<Opener />);
    menu()?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
    expect(menu()).not.toBeNull();
    await userEvent.keyboard('{Escape}');
    expect(menu()).toBeNull();
    await open(<Opener />);
    await userEvent.keyboard('{Tab}');
    expect(menu()).toBeNull();
    await open(<Opener />);
    document.body.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
    await expect.poll(menu).toBeNull();
    expect(chosen).not.toHaveBeenCalled();
  });

  it('leaves the arrow keys to a field in the header, and Tab leads on to the items', async () => {
    await open(<Opener header={<input type="range" />} />);
    // The focus starts on the first item, so Shift+Tab leads back into the header.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}');
    const slider = document.querySelector('input');
    expect(document.activeElement).toBe(slider);
    await userEvent.keyboard('{ArrowUp}');
    expect(document.activeElement).toBe(slider);
    // A range input starts at 50 and goes by 1, so 51 proves that the arrow reached the slider and
    // not the menu.
    expect(slider?.value).toBe('51');
    await userEvent.keyboard('{Tab}');
    expect(focused()).toBe('ответить');
  });

  it('stays 8 px inside the window and scrolls a long list', async () => {
    const many = Array.from({ length: 30 }, (_, index) => item(`пункт ${index}`));
    // Rendered without an opener, because the point has to be the very corner of the window.
    root.render(
      <ContextMenu x={innerWidth} y={innerHeight} items={many} onClose={() => undefined} />,
    );
    await expect.poll(menu).not.toBeNull();
    const box = menu() as HTMLElement;
    // An animation still running could distort the measured box, so it is brought to its end
    // first.
    for (const animation of box.getAnimations()) animation.finish();
    const { right, bottom, height } = box.getBoundingClientRect();
    expect(right).toBeCloseTo(innerWidth - 8, 0);
    expect(bottom).toBeCloseTo(innerHeight - 8, 0);
    // Thirty items would need 30 × 36 + 16 = 1096 px; the menu stops at 62% of the window's height
    // and scrolls the rest.
    expect(height).toBeCloseTo(innerHeight * 0.62, 0);
    expect(box.scrollHeight).toBeGreaterThan(box.clientHeight);
  });

  it('gives the focus back to the first opener after a menu that opened another', async () => {
    await open(<Chain />);
    await userEvent.keyboard('{Enter}');
    // By now the first menu's item, which had the focus, is gone. The button is the only opener
    // left to return to.
    await expect.poll(focused).toBe('ответить');
    await userEvent.keyboard('{Escape}');
    await expect.poll(focused).toBe('меню');
  });
});

describe('as a sheet', () => {
  // A sheet needs both the mobile mark and a coarse pointer; the test browser may have a mouse, so
  // the second is feigned.
  beforeEach(() => {
    document.documentElement.dataset.mobile = '1';
    // Taken before the spy is set, or the replacement would call itself. "all" matches on every
    // device, and other queries pass through unchanged.
    const real = window.matchMedia.bind(window);
    vi.spyOn(window, 'matchMedia').mockImplementation((query) =>
      real(query === '(pointer: coarse)' ? 'all' : query),
    );
  });

  function drag(by: number) {
    const handle = document.querySelector('.menu-sheet-handle') as HTMLElement;
    // Made-up pointer events have no active pointer behind them, and the browser's own method
    // would throw for them.
    handle.setPointerCapture = () => undefined;
    const at = (type: string, clientY: number) =>
      handle.dispatchEvent(new PointerEvent(type, { clientY, bubbles: true }));
    at('pointerdown', 100);
    at('pointermove', 100 + by);
    at('pointerup', 100 + by);
  }

  it('snaps back after a drag of 72 px and closes after a longer one', async () => {
    await open(<Opener />);
    drag(72);
    // Gives a mistaken close time to show; checking at once could miss it.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(menu()).not.toBeNull();
    drag(73);
    await expect.poll(menu).toBeNull();
  });

  it('closes by its backdrop, except for the tap that opened it', async () => {
    await open(<Opener />);
    const backdrop = document.querySelector('.menu-sheet-backdrop') as HTMLElement;
    // A click without a press before it on the backdrop is what the opening tap leaves behind: the
    // finger went down before the sheet was there.
    backdrop.click();
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(menu()).not.toBeNull();
    // Now the press begins on the backdrop too, so the click counts.
    backdrop.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    backdrop.click();
    await expect.poll(menu).toBeNull();
  });
});
