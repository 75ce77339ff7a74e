import { create } from 'zustand';
import { useSession } from '../../chats/store';
import { applyAudioOutput } from '../../media/own/devices';
import { soundAlone } from '../../media/own/one-sound';
import { holdMedia } from '../../messaging/files/opened-media';
import { MOST_MOVING_DOTS } from '../../messaging/stickers/prepare-sticker';
import { canDrawFilm, cannotSeek } from '../parts/shown-types';
import { detectLetterbox, letterboxScale } from './letterbox';

/** So often at most a film is searched for black bars, until a frame is bright enough. */
const MEASURE_MS = 400;
/** What fails again so soon can't be played. */
const ANEW_MS = 500;

interface NoteState {
  isPlaying: boolean;
  /** Where it has been left, in seconds. */
  position: number;
  speed: number;
  volume: number;
}

interface NoteFile {
  /** The link that the message has, and the one that the page can play. */
  url: string;
  src: string;
  /** The browser doesn't know this kind of film. */
  onUnreadable: () => void;
}

export type NotePlayer = ReturnType<typeof createPlayer>;

const FRESH: NoteState = { isPlaying: false, position: 0, speed: 1, volume: 1 };

/** How the video notes of the open chat are played, by message, also those out of sight. */
const useNotes = create<Readonly<Record<string, NoteState>>>()(() => ({}));
/** The notes in sight, and the one that plays. */
const players = new Map<string, NotePlayer>();

export function useNoteState(id: string): NoteState {
  return useNotes((notes) => notes[id] ?? FRESH);
}

export function noteOf(id: string): NotePlayer | undefined {
  return players.get(id);
}

/** Shows a note in its row. What plays is heard further when the row has gone. */
export function showNote(id: string, file: NoteFile, row: HTMLElement): () => void {
  let player = players.get(id);
  if (player?.src !== file.src) {
    player?.end();
    player = createPlayer(id, file);
    players.set(id, player);
  }
  player.onUnreadable = file.onUnreadable;
  return player.showIn('row', row);
}

// Another chat is another conversation.
useSession.subscribe(({ activeJid }, before) => {
  if (activeJid === before.activeJid) return;
  for (const player of players.values()) player.end();
  useNotes.setState({}, true);
});

/**
 * A single film that wanders between its row and the theatre, so it plays on without a break. A
 * browser stops only what is nowhere in the page by the end of a task.
 */
function createPlayer(id: string, { url, src, onUnreadable }: NoteFile) {
  const video = document.createElement('video');
  const release = holdMedia(url);
  const places: { row?: HTMLElement; theatre?: HTMLElement } = {};
  const events = new AbortController();
  let measuredAt = Number.NEGATIVE_INFINITY;
  let isMeasured = false;
  let begunAnewAt = Number.NEGATIVE_INFINITY;

  const state = () => useNotes.getState()[id] ?? FRESH;
  const change = (changes: Partial<NoteState>) =>
    useNotes.setState((notes) => ({ ...notes, [id]: { ...state(), ...changes } }));
  const on = (name: keyof HTMLMediaElementEventMap, act: () => void) =>
    video.addEventListener(name, act, { signal: events.signal });

  function settle(): void {
    const { row, theatre } = places;
    const place = theatre ?? row;
    // Only what is watched in its row begins again.
    video.loop = place !== undefined && place === row;
    video.hidden = !place;
    if (place) place.append(video);
    else if (video.paused) end();
    else document.body.append(video);
  }

  function end(): void {
    if (events.signal.aborted) return;
    events.abort();
    change({ isPlaying: false, position: video.ended ? 0 : video.currentTime });
    video.pause();
    video.remove();
    video.removeAttribute('src');
    video.load();
    release();
    if (players.get(id) === player) players.delete(id);
  }

  function measure(): void {
    if (isMeasured || performance.now() - measuredAt < MEASURE_MS) return;
    measuredAt = performance.now();
    const letterbox = detectLetterbox(video);
    isMeasured = !letterbox.warmup;
    const scale = letterboxScale(letterbox);
    if (scale > 1) video.style.scale = scale.toFixed(3);
  }

  // Whoever scrolls past doesn't wait for it; some browsers only measure what plays.
  on('loadeddata', () => window.requestIdleCallback?.(measure));
  on('timeupdate', measure);
  on('play', () => {
    soundAlone(video);
    change({ isPlaying: true });
  });
  on('pause', () => {
    change({ isPlaying: false });
    if (video.hidden) end();
  });
  on('loadedmetadata', () => {
    // Its sound alone is no note.
    if (!canDrawFilm(video, MOST_MOVING_DOTS)) player.onUnreadable();
    else if (state().position > 0) video.currentTime = state().position;
  });
  on('error', () => {
    if (!cannotSeek(video) || performance.now() - begunAnewAt < ANEW_MS) {
      player.onUnreadable();
      return;
    }
    begunAnewAt = performance.now();
    const { isPlaying } = state();
    change({ position: 0 });
    // Otherwise it is put aside, and sought again.
    video.preload = 'auto';
    video.load();
    if (isPlaying) void video.play().catch(() => change({ isPlaying: false }));
  });
  video.playsInline = true;
  video.preload = 'metadata';
  video.playbackRate = state().speed;
  video.volume = state().volume;
  video.src = src;

  const player = {
    src,
    video,
    onUnreadable,
    end,

    /** Shows it there until the answer is called; the theatre comes before the row. */
    showIn(place: 'row' | 'theatre', element: HTMLElement): () => void {
      places[place] = element;
      settle();
      return () => {
        if (places[place] !== element) return;
        delete places[place];
        settle();
      };
    },

    async toggle(): Promise<void> {
      if (!video.paused) {
        video.pause();
        return;
      }
      // Before the first sound: who has put headphones on wants nobody else to hear it.
      await applyAudioOutput(video);
      await video.play().catch(() => change({ isPlaying: false }));
    },

    setSpeed(speed: number): void {
      video.playbackRate = speed;
      change({ speed });
    },

    setVolume(volume: number): void {
      video.volume = volume;
      change({ volume });
    },
  };
  return player;
}
