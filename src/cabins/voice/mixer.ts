import { loudnessBeside } from '../../calls/loudness';
import type { BareJid } from '../../common/jid';
import { SILENCE, useSpeakers } from '../session/state';
import { Amplifier } from './amplifier';
import { voicePrefs } from './prefs';
import { type Speech, watchSpeech } from './speech';
import { Voice } from './voice';

const VOICE_POLL_MS = 100;
/** No device has a name without a mark of its own. */
export const TUNORA_NAME = 'Tunora';

export interface CabinSound {
  /** The others, by device. */
  voices: readonly { nick: string; person: BareJid | null; stream: MediaStream | null }[];
  /** The own microphone. */
  own: MediaStream | null;
  /** What somebody's computer plays for all, and what this one does. */
  music?: MediaStream | null;
  ownMusic?: MediaStream | null;
  isDeafened: boolean;
}

/**
 * Lets the user hear the people of a cabin, each as loud as they like, and tells who speaks. All of it
 * ends with `life`.
 */
export class VoiceMixer {
  private readonly voices = new Map<string, Voice>();
  private readonly amplifier: Amplifier;
  private readonly own = new OwnSpeech();
  private readonly ownMusic = new OwnSpeech();
  private sound: CabinSound = { voices: [], own: null, isDeafened: false };

  constructor(private readonly life: AbortSignal) {
    this.amplifier = new Amplifier(life, () => this.update(this.sound));
    const timer = setInterval(() => this.listen(), VOICE_POLL_MS);
    life.addEventListener('abort', () => {
      clearInterval(timer);
      for (const voice of this.voices.values()) voice.stop();
      for (const own of [this.own, this.ownMusic]) own.watch(null);
      useSpeakers.setState(SILENCE);
    });
  }

  /** Call it also when the settings have changed, or a call between two. */
  update(sound: CabinSound): void {
    if (this.life.aborted) return;
    this.sound = sound;
    const music = { nick: TUNORA_NAME, person: null, stream: sound.music ?? null };
    const voices = [...sound.voices, music];
    const streams = new Map(voices.map(({ nick, stream }) => [nick, stream]));
    for (const [nick, voice] of this.voices) {
      if (streams.get(nick) === voice.stream) continue;
      voice.stop();
      this.voices.delete(nick);
    }
    for (const one of voices) {
      const { nick, person, stream } = one;
      if (!stream?.getAudioTracks().length) continue;
      const voice = this.voices.get(nick) ?? new Voice(stream, this.amplifier);
      this.voices.set(nick, voice);
      const { volume, muted } = voicePrefs(person, nick);
      const loudness = loudnessBeside(one === music ? 'musicVolume' : 'callVolume');
      voice.setVolume(muted || sound.isDeafened ? 0 : volume * loudness);
    }
    this.own.watch(sound.own);
    this.ownMusic.watch(sound.ownMusic);
  }

  private listen(): void {
    // Nobody would see it.
    if (document.hidden) return;
    const heard = [...this.voices].flatMap(([nick, { speech }]) => (speech.isHeard() ? nick : []));
    if (this.ownMusic.isHeard() && !heard.includes(TUNORA_NAME)) heard.push(TUNORA_NAME);
    const isSelf = this.own.isHeard();
    const before = useSpeakers.getState();
    const isSame =
      heard.length === before.nicks.size && heard.every((nick) => before.nicks.has(nick));
    if (isSame && isSelf === before.isSelf) return;
    useSpeakers.setState({ nicks: isSame ? before.nicks : new Set(heard), isSelf });
  }
}

/** What is only heard elsewhere. */
class OwnSpeech {
  private current: { track: MediaStreamTrack; speech: Speech } | null = null;

  /** Another microphone may have taken its place in the same stream. */
  watch(stream: MediaStream | null = null): void {
    const [track] = stream?.getAudioTracks() ?? [];
    if (track === this.current?.track) return;
    this.current?.speech.stop();
    this.current = track ? { track, speech: watchSpeech(new MediaStream([track])) } : null;
  }

  isHeard(): boolean {
    return this.current?.speech.isHeard() ?? false;
  }
}
