import { create } from 'zustand';
import { messagesIn } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { applyAudioOutput } from '../../media/own/devices';
import { soundAlone } from '../../media/own/one-sound';
import { holdMedia } from '../../messaging/files/opened-media';
import { MOST_MOVING_DOTS } from '../../messaging/stickers/prepare-sticker';
import { canDrawFilm, cannotSeek } from '../parts/shown-types';

/** Beyond the end of every recording. */
const FAR_AWAY_S = 1e101;
/** So much further than the position goes the slider of a recording of unknown length. */
const AHEAD_S = 0.25;

export interface VoiceState {
  isPlaying: boolean;
  /** Somebody has begun to listen. */
  isStarted: boolean;
  /** In seconds. */
  position: number;
  total: number;
  speed: number;
  volume: number;
}

interface VoiceFile {
  /** The link that the message has, and the one that the page can play. */
  url: string;
  src: string;
  /** The browser doesn't know this kind of recording. */
  onUnreadable: () => void;
}

type Player = ReturnType<typeof createPlayer>;

const FRESH: VoiceState = {
  isPlaying: false,
  isStarted: false,
  position: 0,
  total: 0,
  speed: 1,
  volume: 1,
};

/** How far people are in the open chat's voice messages, by message, also of those out of sight. */
const useVoices = create<Readonly<Record<string, VoiceState>>>()(() => ({}));
/** The voice messages in sight, and the one that plays. */
const players = new Map<string, Player>();

export function useVoiceState(id: string): VoiceState {
  return useVoices((voices) => voices[id] ?? FRESH);
}

/** Makes a voice message ready to be played. What plays goes on when its row has gone. */
export function showVoice(id: string, file: VoiceFile): () => void {
  let player = players.get(id);
  if (player?.src !== file.src) {
    player?.end();
    player = createPlayer(id, file);
    players.set(id, player);
  }
  return player.show(file.onUnreadable);
}

export function playerOf(id: string): Player | undefined {
  return players.get(id);
}

/** Tells a message from all others of its chat: several people may use the same id. */
export function voiceId({ from, id }: ChatMessage): string {
  return `${from} ${id}`;
}

useSession.subscribe((session, before) => {
  const { activeJid, messages } = session;
  if (activeJid !== before.activeJid) {
    // Another chat is another conversation.
    for (const player of players.values()) player.end();
    useVoices.setState({}, true);
  } else if (activeJid && messages !== before.messages) {
    // What has been deleted is not to be heard any longer.
    const playing = [...players].find(([id]) => useVoices.getState()[id]?.isPlaying);
    if (!playing) return;
    const [id, player] = playing;
    const message = messagesIn(session, activeJid).find((other) => voiceId(other) === id);
    if (!message || message.retracted) player.end();
  }
});

function createPlayer(id: string, { url, src }: VoiceFile) {
  // It may bring a picture, which a player of sounds would draw as well, but not tell of.
  const audio = document.createElement('video');
  const release = holdMedia(url);
  let onUnreadable: (() => void) | null = null;
  let isMeasurable = true;
  let isMeasuring = false;
  let isSeeking = false;
  let frame = 0;

  const state = () => useVoices.getState()[id] ?? FRESH;
  const change = (changes: Partial<VoiceState>) =>
    useVoices.setState((voices) => ({ ...voices, [id]: { ...state(), ...changes } }));

  function follow(): void {
    frame = requestAnimationFrame(follow);
    noteTime();
  }

  function noteTime(): void {
    if (isMeasuring) return;
    const { currentTime } = audio;
    const total = Math.max(state().total, lengthOf(audio) ?? currentTime + AHEAD_S);
    change(isSeeking ? { total } : { total, position: currentTime });
  }

  /** Only at its end does such a recording say how long it is. */
  function endMeasuring(): void {
    if (!isMeasuring) return;
    isMeasuring = false;
    change({ total: lengthOf(audio) ?? audio.currentTime });
    audio.currentTime = state().position;
  }

  function end(): void {
    if (events.signal.aborted) return;
    events.abort();
    cancelAnimationFrame(frame);
    audio.pause();
    audio.removeAttribute('src');
    release();
    if (players.get(id) === player) players.delete(id);
    if (state().isPlaying) change({ isPlaying: false });
  }

  const events = new AbortController();
  const on = (name: keyof HTMLMediaElementEventMap, act: () => void) =>
    audio.addEventListener(name, act, { signal: events.signal });

  on('loadedmetadata', () => {
    if (audio.videoWidth > 0 && !canDrawFilm(audio, MOST_MOVING_DOTS)) {
      onUnreadable?.();
      return;
    }
    audio.playbackRate = state().speed;
    audio.volume = state().volume;
    const total = lengthOf(audio);
    isMeasuring = total === null && isMeasurable;
    if (total !== null) change({ total });
    const begin = isMeasuring ? FAR_AWAY_S : state().position;
    if (begin > 0) audio.currentTime = begin;
  });
  on('timeupdate', endMeasuring);
  on('durationchange', () => {
    if (lengthOf(audio) !== null) endMeasuring();
  });
  on('play', () => {
    soundAlone(audio);
    change({ isPlaying: true });
    cancelAnimationFrame(frame);
    follow();
  });
  on('pause', () => {
    cancelAnimationFrame(frame);
    if (audio.ended) return;
    noteTime();
    change({ isPlaying: false });
    if (!onUnreadable) end();
  });
  on('ended', () => {
    if (isMeasuring) return;
    change({ total: lengthOf(audio) ?? audio.currentTime, position: 0, isPlaying: false });
    if (onUnreadable) audio.currentTime = 0;
    else end();
  });
  on('error', () => {
    if (!cannotSeek(audio)) {
      onUnreadable?.();
      return;
    }
    isMeasurable = false;
    isMeasuring = false;
    change({ position: 0, isPlaying: false });
    audio.load();
  });
  audio.preload = 'auto';
  audio.src = src;

  const player = {
    src,
    end,
    show(whenUnreadable: () => void): () => void {
      onUnreadable = whenUnreadable;
      return () => {
        onUnreadable = null;
        if (audio.paused) end();
      };
    },
    async toggle(): Promise<void> {
      change({ isStarted: true });
      if (!audio.paused) {
        audio.pause();
        return;
      }
      // Before the first sound: who has put headphones on wants nobody else to hear it.
      await applyAudioOutput(audio);
      await audio.play().catch(() => change({ isPlaying: false }));
    },
    seek(seconds: number): void {
      audio.currentTime = seconds;
      change({ position: seconds });
    },
    setSeeking(seeking: boolean): void {
      isSeeking = seeking;
    },
    setSpeed(speed: number): void {
      audio.playbackRate = speed;
      change({ speed });
    },
    setVolume(volume: number): void {
      audio.volume = volume;
      change({ volume });
    },
  };
  return player;
}

function lengthOf({ duration }: HTMLMediaElement): number | null {
  return Number.isFinite(duration) && duration > 0 ? duration : null;
}
