import { useRef } from 'react';
import { useIsNear } from '../../kit/useIsNear';
import { motionReduced } from '../../visuals/motion';
import { type StickerItem, useStickers } from './sticker-packs';

/** A kept sticker, or `waiting` until its picture is there. */
export function StickerPicture({ sticker, waiting }: { sticker: StickerItem; waiting: string }) {
  const url = useStickers((stickers) => stickers.urlCache[sticker.blobKey]);
  if (!url) return <span>{waiting}</span>;
  if (sticker.mime.startsWith('video/')) return <Film url={url} />;
  return <img src={url} alt="" decoding="async" draggable={false} />;
}

/** A page may have only so many players, so there is one only while it is seen. */
function Film({ url }: { url: string }) {
  const placeRef = useRef<HTMLSpanElement>(null);
  const isNear = useIsNear(placeRef);
  return (
    <span ref={placeRef}>
      {isNear && <video src={url} autoPlay={!motionReduced()} loop muted playsInline />}
    </span>
  );
}
