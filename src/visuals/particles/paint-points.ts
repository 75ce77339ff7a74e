import type { MorphLayout } from './morph';
import type { PointBuffer } from './points';

const CAMERA_DISTANCE = 2.7;
const NEAREST_DEPTH = 0.35;
const OPACITY = 0.9;

/** Of every seventeen points ten are silver, five gold and two pale gold, painted in this order. */
const COLOR_CYCLE = 17;
const MORPH_COLORS = [
  { red: 216, green: 222, blue: 231, from: 7, to: 17 },
  { red: 214, green: 173, blue: 96, from: 2, to: 7 },
  { red: 244, green: 217, blue: 156, from: 0, to: 2 },
];
type Color = (typeof MORPH_COLORS)[number];

/** A part of the canvas, in its own pixels. */
interface Area {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const NOWHERE: Area = { left: Infinity, top: Infinity, right: 0, bottom: 0 };

/**
 * Makes the function that draws a cloud: every point a small square, larger when it is near. It
 * writes the pixels itself, because the canvas takes several times as long to fill thousands of
 * squares, and takes its last frame away again, so nobody has to clear the canvas. What it needs
 * for that it keeps between the frames, so each surface makes its own.
 */
export function createPointPainter(count: number) {
  const squares = new Float32Array(3 * count);
  let pixels = new Uint32Array(0);
  let lastCloud = NOWHERE;

  return function drawMatterPoints(
    context: CanvasRenderingContext2D,
    buffer: PointBuffer,
    yaw: number,
    pitch: number,
    layout: MorphLayout,
  ): void {
    const pixelRatio = context.getTransform().a;
    const cloud = placeSquares(buffer, yaw, pitch, layout, pixelRatio, squares);
    const area = coverBoth(cloud, lastCloud, context.canvas);
    lastCloud = cloud;
    const width = area.right - area.left;
    const height = area.bottom - area.top;
    if (width <= 0 || height <= 0) return;
    const size = width * height;
    // With room to spare, because the area grows and shrinks a little as the cloud turns.
    if (pixels.length < size) pixels = new Uint32Array(Math.ceil(1.25 * size));
    else pixels.fill(0, 0, size);
    for (const color of MORPH_COLORS) paintSquares(pixels, area, squares, color);
    const bytes = new Uint8ClampedArray(pixels.buffer, 0, 4 * size);
    context.putImageData(new ImageData(bytes, width, height), area.left, area.top);
  };
}

/** Writes each square's left, top and side, and answers what they cover. */
function placeSquares(
  buffer: PointBuffer,
  yaw: number,
  pitch: number,
  { cx, cy, span, dot }: MorphLayout,
  pixelRatio: number,
  squares: Float32Array,
): Area {
  const [cosYaw, sinYaw] = [Math.cos(yaw), Math.sin(yaw)];
  const [cosPitch, sinPitch] = [Math.cos(pitch), Math.sin(pitch)];
  let { left, top, right, bottom } = NOWHERE;
  for (let at = 0; at < squares.length; at += 3) {
    const x = buffer[at] ?? 0;
    const y = buffer[at + 1] ?? 0;
    const z = buffer[at + 2] ?? 0;
    const turnedZ = x * sinYaw + z * cosYaw;
    const depth = CAMERA_DISTANCE + y * sinPitch + turnedZ * cosPitch;
    const isTooNear = depth < NEAREST_DEPTH;
    const side = isTooNear ? 0 : (dot + 0.45 * Math.max(0, 1.4 - depth)) * pixelRatio;
    squares[at + 2] = side;
    if (isTooNear) continue;
    const scale = span / depth;
    const screenX = cx + (x * cosYaw - z * sinYaw) * scale;
    const screenY = cy - (y * cosPitch - turnedZ * sinPitch) * scale;
    const squareLeft = screenX * pixelRatio - side / 2;
    const squareTop = screenY * pixelRatio - side / 2;
    squares[at] = squareLeft;
    squares[at + 1] = squareTop;
    // Math.min and Math.max can make each of these numbers a new object for the collector.
    if (squareLeft < left) left = squareLeft;
    if (squareTop < top) top = squareTop;
    if (squareLeft + side > right) right = squareLeft + side;
    if (squareTop + side > bottom) bottom = squareTop + side;
  }
  return { left, top, right, bottom };
}

/** The whole pixels of the canvas that either of two areas touches. */
function coverBoth(one: Area, other: Area, canvas: { width: number; height: number }): Area {
  return {
    left: Math.max(0, Math.floor(Math.min(one.left, other.left))),
    top: Math.max(0, Math.floor(Math.min(one.top, other.top))),
    right: Math.min(canvas.width, Math.ceil(Math.max(one.right, other.right))),
    bottom: Math.min(canvas.height, Math.ceil(Math.max(one.bottom, other.bottom))),
  };
}

function paintSquares(pixels: Uint32Array, area: Area, squares: Float32Array, color: Color) {
  const ownColor = (color.blue << 16) | (color.green << 8) | color.red;
  const width = area.right - area.left;
  const height = area.bottom - area.top;
  for (let first = color.from; first < color.to; first++) {
    for (let square = 3 * first; square < squares.length; square += 3 * COLOR_CYCLE) {
      const side = squares[square + 2] ?? 0;
      const left = (squares[square] ?? 0) - area.left;
      const top = (squares[square + 1] ?? 0) - area.top;
      const right = left + side;
      const bottom = top + side;
      // At the canvas's edge a square is left out, not cut: no one misses it there.
      const isInside = left >= 0 && top >= 0 && right <= width && bottom <= height;
      if (side === 0 || !isInside) continue;
      for (let y = Math.floor(top); y < bottom; y++) {
        const coveredHeight = Math.min(y + 1, bottom) - Math.max(y, top);
        for (let x = Math.floor(left); x < right; x++) {
          const covered = (Math.min(x + 1, right) - Math.max(x, left)) * coveredHeight;
          const at = y * width + x;
          const below = pixels[at] ?? 0;
          const opacity = covered * OPACITY;
          pixels[at] =
            below === 0 ? ((255 * opacity) << 24) | ownColor : layOver(below, ownColor, opacity);
        }
      }
    }
  }
}

/** Lays a colour over a pixel; both hold blue, green and red from the third byte down. */
function layOver(pixel: number, color: number, opacity: number): number {
  const below = (pixel >>> 24) / 255;
  const alpha = opacity + below * (1 - opacity);
  const share = opacity / alpha;
  const blue = mixByte(pixel >>> 16, color >>> 16, share);
  const green = mixByte(pixel >>> 8, color >>> 8, share);
  const red = mixByte(pixel, color, share);
  return ((255 * alpha) << 24) | (blue << 16) | (green << 8) | red;
}

function mixByte(from: number, to: number, share: number): number {
  const start = from & 255;
  return start + ((to & 255) - start) * share;
}
