import { cabinPeople, useCabin } from '../../calls/group/cabin-state';
import { loudnessBeside, onLoudnessBeside } from '../../calls/loudness';
import type { BareJid } from '../../common/jid';
import { withFields } from '../../common/record';
import { showError, showToast } from '../../kit/toast';
import { currentCall } from '../../platform/current-call';
import { Failure } from '../../platform/failure';
import type { OneWayEnd, OneWaySession, OneWayTerms } from '../one-way/session';
import { useOpenCabin } from '../session/state';
import { Amplifier } from '../voice/amplifier';
import { Voice } from '../voice/voice';
import { useScreens, type WatchedScreen } from './state';

const WORDS: Record<OneWayEnd, string | null> = {
  over: null,
  refused: 'Показ экрана уже закончился',
  unreachable: 'Показ экрана не подключился',
  broken: 'Показ экрана прервался',
};

const LISTENING_MS = 2000;

/** Somebody's screen that the user watches. Its sound goes on whatever the window shows. */
export class ScreenWatch {
  private readonly life = new AbortController();
  private readonly amplifier: Amplifier;
  private voice: Voice | null = null;

  constructor(
    private readonly room: BareJid,
    readonly nick: string,
    private readonly onEnd: () => void,
  ) {
    const { signal } = this.life;
    currentCall.begin(signal);
    this.amplifier = new Amplifier(signal, () => this.setVolume());
    useScreens.setState({ watched: { nick, picture: null, hasSound: false } });
    const stops = [
      useScreens.subscribe(() => this.setVolume()),
      onLoudnessBeside(() => this.setVolume()),
      useOpenCabin.subscribe(() => this.setVolume()),
      useCabin.subscribe(() => this.noteRoom()),
    ];
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
      this.voice?.stop();
      useScreens.setState({ watched: null });
    });
  }

  terms(): OneWayTerms {
    return {
      media: { audio: null, video: null },
      directions: { audio: 'recvonly', video: 'recvonly' },
      life: this.life.signal,
      onStream: (stream) => this.take(stream),
      onEnd: (why, error) => {
        this.onEnd();
        if (error instanceof Failure) showError(error);
        else if (WORDS[why]) showToast(WORDS[why]);
      },
    };
  }

  /** Another screen may come in its place, and with or without a sound. */
  listen(session: OneWaySession): void {
    const timer = setInterval(async () => {
      if (this.voice) this.show({ hasSound: await session.hasSound() });
    }, LISTENING_MS);
    this.life.signal.addEventListener('abort', () => clearInterval(timer));
  }

  stop(): void {
    this.life.abort();
  }

  private take(stream: MediaStream): void {
    const [picture = null] = stream.getVideoTracks();
    this.show({ picture });
    // Most screens are shown without a sound, and nothing need be open for it.
    for (const track of stream.getAudioTracks()) {
      track.onunmute = () => this.play(track);
      if (!track.muted) this.play(track);
    }
  }

  private play(track: MediaStreamTrack): void {
    if (this.voice || this.life.signal.aborted) return;
    this.voice = new Voice(new MediaStream([track]), this.amplifier);
    this.show({ hasSound: true });
    this.setVolume();
  }

  private show(changes: Partial<WatchedScreen>): void {
    const { watched } = useScreens.getState();
    if (!watched || this.life.signal.aborted) return;
    const changed = withFields(watched, changes);
    if (changed !== watched) useScreens.setState({ watched: changed });
  }

  private setVolume(): void {
    if (this.life.signal.aborted) return;
    const isDeafened = useOpenCabin.getState().cabin?.isDeafened;
    const volume = useScreens.getState().volume * loudnessBeside('callVolume');
    this.voice?.setVolume(isDeafened ? 0 : volume);
  }

  /** The goodbye may be lost, and the room knows it, too. */
  private noteRoom(): void {
    const isShown = useScreens.getState().watched?.picture;
    if (isShown && cabinPeople(this.room).get(this.nick)?.screen === false) this.onEnd();
  }
}
