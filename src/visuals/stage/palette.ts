/**
 * Reads the stage's colours from CSS custom properties of an element, with a fallback for each
 * colour on its own. The result is a snapshot, so it has to be read again when the look changes.
 */
export type Rgb = readonly [red: number, green: number, blue: number];

/** What the stage takes of the look, and the colours where the look says nothing. */
const COLORS = {
  accent: ['--accent-rgb', [214, 173, 96]],
  secondary: ['--secondary-rgb', [214, 173, 96]],
  paper: ['--particle-paper-rgb', [233, 236, 244]],
  diskPaper: ['--particle-paper-rgb', [240, 238, 231]],
  silver: ['--particle-silver-rgb', [198, 204, 219]],
  background: ['--background-rgb', [6, 6, 11]],
} as const satisfies Record<string, readonly [variable: string, initial: Rgb]>;

export type ScenePalette = Record<keyof typeof COLORS, Rgb>;

/**
 * paper and diskPaper share one variable and differ only where it gives no usable colour.
 */
export function readScenePalette(element: Element): ScenePalette {
  const style = getComputedStyle(element);
  const entries = Object.entries(COLORS).map(([name, [variable, initial]]) => [
    name,
    readRgb(style.getPropertyValue(variable)) ?? initial,
  ]);
  return Object.fromEntries(entries) as ScenePalette;
}

/**
 * "300, -5, 12.6" becomes 255, 0, 13, while a missing property or a list without commas gives
 * null. Empty parts are turned into NaN because Number would read them as 0.
 */
function readRgb(text: string): Rgb | null {
  const parts = text.split(',').map((part) => Number(part.trim() || Number.NaN));
  if (parts.length !== 3 || !parts.every(Number.isFinite)) return null;
  return parts.map((part) => Math.min(255, Math.max(0, Math.round(part)))) as unknown as Rgb;
}
