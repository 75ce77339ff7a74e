/*
 * Checks how colours are read, when a snapshot is replaced, what an edited look turns into, and
 * when a component draws again. The tests change the one shared settings store, and the hook after
 * each test puts its initial state back, so none starts from another's look.
 */
import { createRoot } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { defaultLook } from '../platform/look';
import { useSettings } from '../platform/settings';
import {
  buildLookSnapshot,
  currentLookSnapshot,
  lookColor,
  onLookChange,
  useLookSnapshot,
} from './look-snapshot';

afterEach(() => useSettings.setState(useSettings.getInitialState()));

// A short colour doubles its digits: "a" becomes "aa", which is 170. 12.5 rounds up to 13, and
// "transparent" holds no numbers, so it ends as black. The text itself must come back as it was
// given, with its spaces.
it.each([
  ['#abc', [170, 187, 204]],
  ['#ABCD', [170, 187, 204]],
  [' #08090a80 ', [8, 9, 10]],
  ['rgb(12, 14, 19)', [12, 14, 19]],
  ['rgba(12.5, 14.4, 19, 0.5)', [13, 14, 19]],
  ['transparent', [0, 0, 0]],
])('reads the colour %j', (css, rgb) => {
  expect(lookColor(css)).toEqual({ css, rgb });
});

it('keeps one snapshot until the look or the motion changes, and tells only of these', () => {
  const listener = vi.fn();
  const stop = onLookChange(listener);
  const before = currentLookSnapshot();
  expect(before).toMatchObject({ preset: 'gold', scheme: 'dark', motionScale: 1 });
  useSettings.setState({ msgVolume: 10 });
  expect(listener).not.toHaveBeenCalled();
  // Identity matters here, not equal content: useLookSnapshot relies on getting the same object
  // back.
  expect(currentLookSnapshot()).toBe(before);
  useSettings.setState({ motion: 'light' });
  expect(listener).toHaveBeenCalledExactlyOnceWith(currentLookSnapshot());
  expect(currentLookSnapshot().motionScale).toBe(0.5);
  stop();
  useSettings.setState({ motion: 'off' });
  expect(listener).toHaveBeenCalledOnce();
});

it('describes an edited light look with readable colours and a plain text font', () => {
  const look = defaultLook();
  Object.assign(look.palettes.gold, { background: '#ffffff', glow: 20, font: 'kod' });
  const { scheme, palette, font } = buildLookSnapshot(look, 'off');
  expect(scheme).toBe('light');
  expect(palette.paper).toEqual({ css: 'rgb(12, 14, 19)', rgb: [12, 14, 19] });
  expect(palette.glow).toBe(0.2);
  expect(font).toMatchObject({ id: 'kod', decorative: true, ui: 'Arial, Helvetica, sans-serif' });
});

it('draws a component again for a new look, but for no other setting', async () => {
  const drawn: string[] = [];
  const root = createRoot(document.createElement('div'));
  root.render(<Stage onDraw={(preset) => drawn.push(preset)} />);
  // React renders outside the current call, so the test waits for the first drawing.
  await expect.poll(() => drawn).toEqual(['gold']);
  useSettings.setState({ msgVolume: 10 });
  useSettings.setState({ look: { ...defaultLook(), selected: 'magic' } });
  await expect.poll(() => drawn).toEqual(['gold', 'magic']);
  root.unmount();
});

function Stage({ onDraw }: { onDraw: (preset: string) => void }) {
  // Reports during rendering, so the list gets one entry for each time React calls the component.
  onDraw(useLookSnapshot().preset);
  return null;
}
