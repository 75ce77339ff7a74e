import { expect, it } from 'vitest';
import { downscaleImage } from './downscale-image';

const WIDE = { width: 400, height: 100 };

/** A picture whose left half is red and whose right half is empty. */
async function draw(width: number, height: number, type: string): Promise<Uint8Array> {
  const surface = new OffscreenCanvas(width, height);
  const context = surface.getContext('2d') as OffscreenCanvasRenderingContext2D;
  context.fillStyle = 'red';
  context.fillRect(0, 0, width / 2, height);
  const blob = await surface.convertToBlob({ type, quality: 1 });
  return new Uint8Array(await blob.arrayBuffer());
}

const pack = (parts: (Uint8Array | number[] | string)[], type: string) =>
  new Blob(
    parts.map((part) => (typeof part === 'string' ? part : new Uint8Array(part))),
    { type },
  );

const shrink = (file: Blob, name = 'Дача.PNG') =>
  downscaleImage({ blob: file, name, mime: file.type });

async function look(file: Blob) {
  const picture = await createImageBitmap(file);
  const { width, height } = picture;
  const context = new OffscreenCanvas(width, height).getContext('2d');
  context?.drawImage(picture, 0, 0);
  const colorAt = (x: number, y: number) => {
    const [red = 0, green = 0, blue = 0] = context?.getImageData(x, y, 1, 1).data ?? [];
    if (red < 200) return 'black';
    return green > 200 && blue > 200 ? 'white' : 'red';
  };
  return { size: [width, height], first: colorAt(4, 4), last: colorAt(width - 5, height - 5) };
}

it('makes pictures as small as a screen needs them, on white', async () => {
  const noise = crypto.getRandomValues(new Uint8Array(60_000));
  for (const [width, height, ...size] of [
    [2400, 600, 1600, 400],
    [1000, 500, 1000, 500],
  ] as const) {
    const large = pack([await draw(width, height, 'image/png'), noise], 'image/png');
    const photo = await shrink(large, 'дача.лето.PNG');
    expect(photo).toMatchObject({ name: 'дача.лето.jpg', mime: 'image/jpeg' });
    expect(await look(photo.blob)).toEqual({ size, first: 'red', last: 'white' });
  }
});

it('turns a photo upright and takes the place where it was made out of it', async () => {
  const jpeg = await draw(WIDE.width, WIDE.height, 'image/jpeg');
  // One entry of the notes: the camera was held so that the left of the picture is its top.
  const entry = [0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0];
  const place = '55.7558 N 37.6173 E';
  const notes = ['Exif\0\0MM\0*\0\0\0\b', [0, 1, ...entry, 0, 0, 0, 0], place];
  const start = [0xff, 0xd8, 0xff, 0xe1, 0, 2 + 14 + 18 + place.length];
  const photo = pack([start, ...notes, jpeg.slice(2)], 'image/jpeg');
  const { blob } = await shrink(photo);
  // It stood in the way of nothing smaller, and must not go out all the same.
  expect(await blob.text()).not.toContain(place);
  expect(await look(blob)).toMatchObject({ size: [100, 400], first: 'red' });
});

it('sends unchanged what moves, what has no pixels and what would not get smaller', async () => {
  const png = await draw(40, 10, 'image/png');
  const moves = [
    0,
    0,
    0,
    8,
    ...new TextEncoder().encode('acTL'),
    0,
    0,
    0,
    2,
    0,
    0,
    0,
    0,
    0,
    0,
    0,
    0,
  ];
  const padding = new Uint8Array(9000);
  for (const file of [
    pack([png], 'image/png'),
    pack([png.slice(0, 33), moves, png.slice(33), padding], 'image/png'),
    pack(['RIFF\0\0\0\0WEBPVP8X\n\0\0\0', [0x02], padding], 'image/webp'),
    pack(['GIF89a', padding], 'image/png'),
    pack(['<svg xmlns="http://www.w3.org/2000/svg"/>', padding], 'image/svg+xml'),
    pack(['no picture at all', padding], 'image/heic'),
    pack([await draw(400, 10, 'image/png'), padding], 'application/octet-stream'),
  ]) {
    expect((await shrink(file)).blob).toBe(file);
  }
});
