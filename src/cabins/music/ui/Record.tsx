/*
 * Draws a disc that carries the playing class when there is a track and the state is not paused,
 * with the cover in the middle once the song is loaded, or a music icon when track or cover is
 * lacking.
 */
import { Icon } from '../../../visuals/icons';
import type { MusicTrack } from '../state';
import { useMusic } from '../store';
import './Record.css';

/** It turns while the cabin hears it. */
export function Record({ track }: { track: MusicTrack | null }) {
  const isPlaying = useMusic(({ state }) => track !== null && !state?.paused);
  const cover = useMusic(({ song }) => (song?.at === 'loaded' ? song.cover : null));
  return (
    <div className={isPlaying ? 'record playing' : 'record'} aria-hidden>
      <div>{cover && track ? <img src={cover} alt="" /> : <Icon name="music" size={40} />}</div>
    </div>
  );
}
