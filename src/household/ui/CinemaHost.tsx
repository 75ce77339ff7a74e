/*
 * Shows the one shared video element inside this component, moving it in on mount and out on
 * unmount. A new title or a change of soundUnlocked changes the section's key, so the section is
 * remounted and the element is fetched again.
 */
import { useCallback, useRef } from 'react';
import { IconButton } from '../../kit/IconButton';
import { cinemaVideoElement } from '../apply';
import { fillScreen } from './fill-screen';
import { useRooms } from './use-rooms';
import './CinemaHost.css';

/** The film of the cabin; nothing is seen before sound has been allowed. */
export function CinemaHost({ title }: { title: string }) {
  const { soundUnlocked } = useRooms('soundUnlocked');
  const cinemaRef = useRef<HTMLDivElement>(null);
  const hang = useCallback((place: HTMLElement | null) => {
    const video = cinemaVideoElement();
    if (!place || !video) return;
    place.append(video);
    return () => {
      // Appending elsewhere moves the element, so it is removed only while it still hangs here.
      if (video.parentElement === place) video.remove();
    };
  }, []);
  return (
    <div ref={cinemaRef} className="rooms-cinema">
      <section key={`${soundUnlocked} ${title}`} ref={hang} aria-label={`Фильм: ${title}`} />
      <IconButton
        icon="fullscreen"
        title="Во весь экран"
        onClick={() => fillScreen(cinemaRef.current)}
      />
    </div>
  );
}
