/*
 * Draws the player's controls, or one button to take the lead while nobody leads. Which of the two
 * appears, and what the middle button does, follows from the store's state and the place of the
 * present song. Presses go through one helper to the room's Tunora object, and the new look comes
 * back through the store, not from the press itself.
 */
import { Button } from '../../../kit/Button';
import { IconButton } from '../../../kit/IconButton';
import { showToast } from '../../../kit/toast';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { useMusic } from '../store';
import type { Tunora } from '../tunora';
import { chooseSongs } from './add-songs';
import { usePlace } from './present-song';

/** Whoever is in the cabin may press them, while somebody leads. */
export function PlayerButtons() {
  const isLed = useMusic((music) => music.isLed);
  const isAsking = useMusic((music) => music.isAsking);
  const hasQueue = useMusic(({ state }) => (state?.queue.length ?? 0) > 0);
  const isPaused = useMusic(({ state }) => state?.paused === true);
  // A negative place means that no song is present, even if the queue still holds some.
  const hasSong = usePlace() >= 0;
  const isPlaying = hasSong && !isPaused;

  // This return must stay below the hooks, since React needs them called in the same order on each
  // render.
  if (!isLed) {
    return (
      <Button
        kind="primary"
        icon="music"
        className="tunora-claim"
        disabled={isAsking}
        onClick={() => void claim()}
      >
        Включить Tunora
      </Button>
    );
  }
  // From the nearest thing to the furthest: pause what plays, resume what is paused, start a queue
  // that has run out from index 0, and with nothing queued ask for files.
  function toggle() {
    if (isPlaying) press((music) => music.pause());
    else if (hasSong) press((music) => music.resume());
    else if (hasQueue) press((music) => music.play(0));
    else chooseSongs();
  }
  return (
    <div className="tunora-buttons">
      <IconButton
        icon="skip-prev"
        title="Предыдущая"
        disabled={!hasQueue}
        onClick={() => press((music) => music.prev())}
      />
      <IconButton
        kind="primary"
        icon={isPlaying ? 'pause' : 'play'}
        title={isPlaying ? 'Пауза' : 'Играть'}
        onClick={toggle}
      />
      <IconButton
        icon="skip-next"
        title="Следующая"
        disabled={!hasSong}
        onClick={() => press((music) => music.next())}
      />
    </div>
  );
}

/**
 * Without a music object the press does nothing. Otherwise the action runs inside attempt, and its
 * promise is not awaited.
 */
function press(act: (music: Tunora) => Promise<void>): void {
  const { music } = musicRoomManager;
  if (music) void attempt(() => act(music));
}

function claim(): Promise<void> {
  return attempt(async () => {
    // A rejected claim leaves the function here, so the toast is not shown for it.
    await musicRoomManager.music?.claim();
    showToast('Tunora у вас: добавьте музыку');
  });
}
