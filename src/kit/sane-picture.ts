/**
 * The largest phone cameras make so many dots. A small file can claim many more, and a few of these
 * would take all the memory of a computer as soon as they are drawn.
 */
const MOST_DOTS = 120_000_000;
/** Only of a JPEG can browsers read no more than they show. Everything else is unpacked whole. */
const MOST_UNPACKED_DOTS = 40_000_000;

/** Whether a picture that has loaded, and isn't drawn yet, may be. */
export async function isSanePicture(
  { src, naturalWidth, naturalHeight }: HTMLImageElement,
  mostDots = MOST_DOTS,
): Promise<boolean> {
  const dots = naturalWidth * naturalHeight;
  return dots <= mostDots && (dots <= MOST_UNPACKED_DOTS || (await isJpeg(src)));
}

async function isJpeg(src: string): Promise<boolean> {
  const reader = (await fetch(src)).body?.getReader();
  const { value: [first, second] = [] } = (await reader?.read()) ?? {};
  void reader?.cancel();
  return first === 0xff && second === 0xd8;
}
