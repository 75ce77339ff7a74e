/*
 * Draws the button of the music panel, where one label of what is playing drives both the glow and
 * the tooltip, while the accessible name stays the same whatever plays.
 */
import { IconButton } from '../../../kit/IconButton';
import { usePlayingLabel } from './present-song';
import './TunoraButton.css';

interface TunoraButtonProps {
  isOpen: boolean;
  onClick: () => void;
}

/** Glows while there is music, and says which. */
export function TunoraButton({ isOpen, onClick }: TunoraButtonProps) {
  const playing = usePlayingLabel();
  return (
    <IconButton
      icon="orv-dj"
      className={playing ? 'tunora-button live' : 'tunora-button'}
      title={playing ? `Tunora – ${playing}` : 'Tunora'}
      aria-label="Tunora"
      aria-expanded={isOpen}
      onClick={onClick}
    />
  );
}
