import { Button } from '../../kit/Button';
import { CloseButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { useZoom } from './useZoom';
import './Lightbox.css';

interface LightboxProps {
  src: string;
  alt?: string;
  onClose: () => void;
}

/** A picture over the whole window, to look closer at. */
export function Lightbox({ src, alt = 'Фото', onClose }: LightboxProps) {
  const { zoom, offset, gestures, reset } = useZoom(onClose);
  return (
    <ModalCard label="Просмотр" className="lightbox" onClose={onClose}>
      <div className="lightbox-stage" tabIndex={-1} data-first-focus {...gestures}>
        <img
          src={src}
          alt={alt}
          draggable={false}
          className={zoom > 1 ? 'zoomed' : undefined}
          style={{ transform: `translate(${offset.x}px, ${offset.y}px) scale(${zoom})` }}
        />
      </div>
      {zoom > 1 && (
        <Button className="lightbox-reset" onClick={reset}>
          {zoom.toFixed(1)}x – сбросить
        </Button>
      )}
      <CloseButton className="lightbox-close" onClick={onClose} />
    </ModalCard>
  );
}
