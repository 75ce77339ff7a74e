/*
 * Draws named marks over a video and turns a click into a place on its picture. The video is
 * looked up in the parent element. Marks and clicks are shares of the picture and not of the
 * element, so both directions first ask fitContain for the rectangle of the picture.
 */
import { type MouseEvent, useLayoutEffect, useRef, useState } from 'react';
import { fitContain, relativePoint } from '../pointers';
import type { PointerMark } from '../types';
import './PointerLayer.css';

interface PointerLayerProps {
  marks: readonly PointerMark[];
  /** A press points at something. */
  isActive: boolean;
  /** Gets shares of the picture. */
  onPoint: (x: number, y: number) => void;
}

/** Lies over the picture beside it, and shows what people point at there. */
export function PointerLayer({ marks, isActive, onPoint }: PointerLayerProps) {
  const layerRef = useRef<HTMLButtonElement>(null);
  const [picture, setPicture] = useState<ReturnType<typeof fitContain> | null>(null);

  // Runs once per mount, so the video has to be there by then; otherwise picture stays null and no
  // marks are drawn.
  useLayoutEffect(() => {
    const layer = layerRef.current;
    const video = videoBeside(layer);
    if (!layer || !video) return;
    // Left and top are 0 because marks are placed relative to the layer. For a picture 450 high
    // that begins 75 down, a mark at y 0.5 lands at 75 + 0.5 * 450 = 300.
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = layer;
      setPicture(
        fitContain({ left: 0, top: 0, width, height }, video.videoWidth, video.videoHeight),
      );
    };
    // The observer also reports when observation starts, which gives the first measure.
    const observer = new ResizeObserver(measure);
    observer.observe(layer);
    // This event tells that the picture's own dimensions changed, which the layer's size does not
    // show.
    video.addEventListener('resize', measure);
    return () => {
      observer.disconnect();
      video.removeEventListener('resize', measure);
    };
  }, []);

  function point({ currentTarget, clientX, clientY }: MouseEvent): void {
    const video = videoBeside(currentTarget);
    if (!video) return;
    // Viewport coordinates here, to match clientX and clientY.
    const box = fitContain(
      currentTarget.getBoundingClientRect(),
      video.videoWidth,
      video.videoHeight,
    );
    const place = relativePoint(box, clientX, clientY);
    if (place) onPoint(place.x, place.y);
  }

  return (
    <button
      ref={layerRef}
      type="button"
      className="rooms-pointers"
      disabled={!isActive}
      aria-hidden={!isActive}
      aria-label="Указка: нажмите на картинку, чтобы показать место"
      onClick={point}
    >
      {picture &&
        marks.map(({ id, x, y, name }) => (
          <span
            key={id}
            className={x > 0.5 ? 'right' : undefined}
            style={{
              left: picture.left + x * picture.width,
              top: picture.top + y * picture.height,
            }}
          >
            {name}
          </span>
        ))}
    </button>
  );
}

function videoBeside(layer: Element | null): HTMLVideoElement | null | undefined {
  return layer?.parentElement?.querySelector('video');
}
