import { useState } from 'react';

/**
 * The largest phone cameras make so many dots. A small file can claim many more, and a few of these
 * would take all the memory of a computer as soon as they are drawn.
 */
const MOST_DOTS = 120_000_000;
/** Only of a JPEG can browsers read no more than they show. Everything else is unpacked whole. */
const MOST_UNPACKED_DOTS = 40_000_000;

interface PictureProps {
  src: string;
  alt: string;
  mostDots?: number;
  onSize?: (width: number, height: number) => void;
  /** It is no picture that can be shown here. */
  onUnreadable: () => void;
}

/** A picture that somebody has sent. It is drawn once it is known to be of a sane size. */
export function Picture(props: PictureProps) {
  const { src, alt, mostDots = MOST_DOTS, onSize, onUnreadable } = props;
  const [isSane, setSane] = useState(false);
  return (
    <img
      src={src}
      alt={alt}
      draggable={false}
      decoding="async"
      style={isSane ? undefined : { visibility: 'hidden' }}
      onLoad={async ({ currentTarget: { naturalWidth, naturalHeight } }) => {
        const dots = naturalWidth * naturalHeight;
        if (dots > mostDots || (dots > MOST_UNPACKED_DOTS && !(await isJpeg(src)))) {
          onUnreadable();
          return;
        }
        setSane(true);
        onSize?.(naturalWidth, naturalHeight);
      }}
      onError={onUnreadable}
    />
  );
}

async function isJpeg(src: string): Promise<boolean> {
  const reader = (await fetch(src)).body?.getReader();
  const { value: [first, second] = [] } = (await reader?.read()) ?? {};
  void reader?.cancel();
  return first === 0xff && second === 0xd8;
}
