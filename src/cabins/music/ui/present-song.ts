import { useSyncExternalStore } from 'react';
import type { BareJid } from '../../../common/jid';
import { useComputerMusic } from '../../computer-sound/players';
import { steadyNow } from '../../lead/clock';
import { musicRoomManager } from '../../session/manager';
import type { MusicTrack } from '../state';
import { useMusic } from '../store';

const TICK_MS = 250;
const COUNTED_S = 3;

/** Songs follow one another without any news, so each look asks the clock; the store tells of every second. */
const readHead = () => musicRoomManager.music?.readHead();

/** The cabin whose music is heard here; people may talk in another one. */
export function useMusicRoom(): BareJid | null {
  return useMusic(() => musicRoomManager.music?.room ?? null);
}

/** Its place in the queue, also during a pause; -1 in silence. */
export function usePlace(): number {
  return useMusic(() => readHead()?.index ?? -1);
}

export function usePresentSong(): MusicTrack | null {
  return useMusic(({ state }) => state?.queue[readHead()?.index ?? -1] ?? null);
}

/** What everybody hears right now, in a line; null in silence. */
export function usePlayingLabel(): string | null {
  const computer = useComputerMusic();
  return useSongLabel() ?? computer;
}

/** null also during a pause. */
export function useSongLabel(): string | null {
  return useMusic(({ state }) => {
    const track = state?.queue[readHead()?.index ?? -1];
    return track && !state?.paused ? trackLabel(track) : null;
  });
}

/** How far the song is. Whoever asks is drawn anew four times a second. */
export function usePosition(): number {
  return useSyncExternalStore(followClock, readPosition);
}

/** The seconds until the music service opens the song for everybody; 0 when there is nothing to count. */
export function useCountdown(): number {
  return useSyncExternalStore(followClock, readCountdown);
}

function trackLabel({ title, artist }: MusicTrack): string {
  return [title || UNNAMED, artist].filter(Boolean).join(' – ');
}

export const UNNAMED = 'Без названия';

function followClock(update: () => void): () => void {
  const timer = setInterval(update, TICK_MS);
  const stop = useMusic.subscribe(update);
  return () => {
    clearInterval(timer);
    stop();
  };
}

/** In whole ticks, so that two looks in a row see the same. */
function readPosition(): number {
  const { index = -1, positionMs = 0 } = readHead() ?? {};
  return index < 0 ? 0 : Math.floor(Math.max(0, positionMs) / TICK_MS) * TICK_MS;
}

function readCountdown(): number {
  const { state, clock, isLeader } = useMusic.getState();
  const head = readHead();
  const isCue = head && !state?.paused && state?.queue[head.index]?.link;
  if (!isCue || !(isLeader || clock)) return 0;
  const seconds = Math.ceil((head.startAt - steadyNow() - (clock?.offsetMs ?? 0)) / 1000);
  return seconds > 0 && seconds <= COUNTED_S ? seconds : 0;
}
