const SAMPLE_WIDTH = 160;
const MOST_LINES = 4 * SAMPLE_WIDTH;
const DARK = 10;
const LEAST_BRIGHT = 22;
const DARK_SHARE = 0.22;
const MOST_CUT = 0.45;
const NO_BARS = 0.03;

interface Rect {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface LetterboxResult {
  /** The picture without its bars, in the video's pixels; null where there are none. */
  rect: Rect | null;
  /** The frame is too dark to say. */
  warmup: boolean;
  /** The video's size, its bars in percent, and how bright it is, up to 255. */
  stats: Record<'w' | 'h' | 'top' | 'bottom' | 'left' | 'right' | 'mean', number>;
}

const UNKNOWN: LetterboxResult = {
  rect: null,
  warmup: false,
  stats: { w: 0, h: 0, top: 0, bottom: 0, left: 0, right: 0, mean: 0 },
};

/** Finds the black bars that some cameras film around their picture. */
export function detectLetterbox(video: HTMLVideoElement): LetterboxResult {
  const { videoWidth: w, videoHeight: h, readyState } = video;
  if (!w || !h || readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return UNKNOWN;
  try {
    const width = SAMPLE_WIDTH;
    // A film that is all height would need more lines than there is time for.
    const height = Math.min(MOST_LINES, Math.max(1, Math.round((width * h) / w)));
    const context = new OffscreenCanvas(width, height).getContext('2d', {
      willReadFrequently: true,
    });
    if (!context) return UNKNOWN;
    context.drawImage(video, 0, 0, width, height);
    const { rows, columns } = brightness(context.getImageData(0, 0, width, height));

    const mean = meanOf(rows);
    if (mean < DARK) return { ...UNKNOWN, warmup: true, stats: { ...UNKNOWN.stats, w, h, mean } };
    const [top, bottom] = barsOf(rows);
    const [left, right] = barsOf(columns);
    const percent = (bar: number, all: number) => Math.round((bar / all) * 100);
    const stats = {
      ...{ w, h, mean },
      ...{ top: percent(top, height), bottom: percent(bottom, height) },
      ...{ left: percent(left, width), right: percent(right, width) },
    };
    const isWhole =
      Math.max(top, bottom) <= height * NO_BARS && Math.max(left, right) <= width * NO_BARS;
    const rect = {
      x: Math.round((left * w) / width),
      y: Math.round((top * h) / height),
      w: Math.round(((width - left - right) * w) / width),
      h: Math.round(((height - top - bottom) * h) / height),
    };
    const isPlausible = rect.w >= w / 2 && rect.h >= h / 2;
    return { rect: isWhole || !isPlausible ? null : rect, warmup: false, stats };
  } catch {
    return UNKNOWN;
  }
}

/** How much the video has to grow so that its frame cuts the bars off. */
export function letterboxScale({ rect, stats: { w, h } }: LetterboxResult): number {
  const scale = rect ? Math.max(w / rect.w, h / rect.h) : 1;
  return scale > 1.02 ? scale : 1;
}

function brightness({ data, width, height }: ImageData) {
  const rows = new Array<number>(height).fill(0);
  const columns = new Array<number>(width).fill(0);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      const [red = 0, green = 0, blue = 0] = [data[at], data[at + 1], data[at + 2]];
      const light = 0.299 * red + 0.587 * green + 0.114 * blue;
      rows[y] = (rows[y] ?? 0) + light / width;
      columns[x] = (columns[x] ?? 0) + light / height;
    }
  }
  return { rows, columns };
}

/** How many lines are dark at the one end and at the other. */
function barsOf(lines: readonly number[]): [number, number] {
  const { length } = lines;
  const middle = lines.slice(Math.floor(0.4 * length), Math.ceil(0.6 * length));
  const threshold = Math.max(LEAST_BRIGHT, DARK_SHARE * meanOf(middle));
  const most = Math.floor(MOST_CUT * length);
  const darkFrom = (ordered: readonly number[]) => {
    const picture = ordered.findIndex((light) => light >= threshold);
    return picture < 0 ? most : Math.min(most, picture);
  };
  return [darkFrom(lines), darkFrom(lines.toReversed())];
}

function meanOf(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / (values.length || 1);
}
