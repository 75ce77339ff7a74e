import { useState } from 'react';
import { isSanePicture } from '../../kit/sane-picture';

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
  const { src, alt, mostDots, onSize, onUnreadable } = props;
  const [isSane, setSane] = useState(false);
  return (
    <img
      src={src}
      alt={alt}
      draggable={false}
      decoding="async"
      style={isSane ? undefined : { visibility: 'hidden' }}
      onLoad={async ({ currentTarget }) => {
        const { naturalWidth, naturalHeight } = currentTarget;
        if (!(await isSanePicture(currentTarget, mostDots))) {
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
