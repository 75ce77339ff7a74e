import type { Lead } from '../lead/lead';
import type { MusicPlayer } from './player';
import type { MusicState, MusicTrack } from './state';
import { timelineAt } from './timeline';

/** The next song is fetched when so little of this one is left. */
const LOAD_AHEAD_MS = 25_000;

/** Lets this device play what the cabin hears. Call it each second, and when anything has changed. */
export function playAlong(state: MusicState | null, lead: Lead, player: MusicPlayer): void {
  if (!state?.dj || state.paused || state.cur < 0) {
    // Whoever has come in during a pause hears its end as well.
    player.preload(playable(state?.queue[state.cur]));
    player.setTarget(null);
    return;
  }
  const now = lead.now();
  if (now === null) {
    // Somebody new leads: what plays goes on until their clock is known.
    player.preload(playable(state.queue[state.cur]));
    return;
  }
  const { index, positionMs, startAt } = timelineAt(state, now);
  const track = playable(state.queue[index]);
  const isEnding = track !== null && track.durationMs - positionMs < LOAD_AHEAD_MS;
  player.preload(isEnding ? playable(state.queue[index + 1]) : null);
  const isArmed = index === state.cur && now < state.t0;
  player.setTarget(
    track && {
      ...{ track, startAt: lead.ownTime(startAt) },
      ...(isArmed && { armAt: lead.ownTime(state.t0) }),
    },
  );
}

/** Songs of the music service are heard there. */
function playable(track: MusicTrack | undefined): MusicTrack | null {
  return track && !track.link ? track : null;
}
