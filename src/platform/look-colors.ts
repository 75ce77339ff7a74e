export type Rgb = readonly [red: number, green: number, blue: number];

const READABLE = 4.5;
const CONTRAST_STEPS = 20;

/** The colour of "#rrggbb". */
export function hexToRgb(hex: string): Rgb {
  const channel = (at: number) => Number.parseInt(hex.slice(at, at + 2), 16);
  return [channel(1), channel(3), channel(5)];
}

/** The colour at a fraction of the way from one to another. */
export function mixRgb(from: Rgb, to: Rgb, fraction: number): Rgb {
  const mix = (at: 0 | 1 | 2) => Math.round(from[at] + (to[at] - from[at]) * fraction);
  return [mix(0), mix(1), mix(2)];
}

export function rgbCss(color: Rgb): string {
  return `rgb(${rgbList(color)})`;
}

/** For style rules that add their own opacity. */
export function rgbList(color: Rgb): string {
  return color.join(', ');
}

/** How bright a colour looks, 0 to 1, as the web's accessibility rules measure it. */
export function relativeLuminance([red, green, blue]: Rgb): number {
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue);
}

export function contrastRatio(a: Rgb, b: Rgb): number {
  const [one, other] = [relativeLuminance(a), relativeLuminance(b)];
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}

export function isReadable(color: Rgb, backgrounds: readonly Rgb[]): boolean {
  return backgrounds.every((background) => contrastRatio(color, background) >= READABLE);
}

/** The colour, moved towards another no further than it takes to be readable. */
export function ensureContrast(color: Rgb, backgrounds: readonly Rgb[], towards: Rgb): Rgb {
  let current = color;
  for (let step = 1; step <= CONTRAST_STEPS && !isReadable(current, backgrounds); step++) {
    current = mixRgb(color, towards, step / CONTRAST_STEPS);
  }
  return current;
}

function linear(channel: number): number {
  const part = channel / 255;
  return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
}
