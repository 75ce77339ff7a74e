import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import type { OneWayTerms } from '../one-way/session';
import { type OneWayOffer, OneWaySessions } from '../one-way/sessions';
import { useScreens } from '../screen/state';
import { Broadcast } from './broadcast';
import type { AppSoundCapture } from './capture';

const CABIN_ROBOT_NS = 'urn:orvanta:cabin-robot:0';
/** Music sounds better late than broken. */
const JITTER_MS = 200;

/** The other side tries again. */
const TOPIC = { topic: 'robot' };

/** The talk of a cabin, from coming in to leaving. */
interface Talk {
  room: BareJid;
  life: AbortSignal;
  /** Whether all see this device in it. */
  isThere(nick: string): boolean;
  /** Something else plays. */
  onChange(): void;
}

/**
 * Carries the sound of one person's computer to all others in a talk, beside the voices. There it is a
 * voice of its own, and everybody makes it as loud as they like.
 */
export class CabinRobotRelay {
  private talk: Talk | null = null;
  /** What others let this device hear, by device, the newest last. */
  private readonly heard = new Map<string, MediaStream>();
  /** What this device lets the others hear. */
  sent: MediaStream | null = null;
  private readonly sessions = new OneWaySessions({
    ...{ name: 'robot', xmlns: CABIN_ROBOT_NS, prefix: 'rb' },
    answer: (offer) => this.answer(offer),
  });

  readonly handleIq = this.sessions.handleIq;
  readonly noteTrust = this.sessions.noteTrust;

  begin(talk: Talk): void {
    this.talk = talk;
    talk.life.addEventListener('abort', () => {
      if (this.talk !== talk) return;
      this.talk = null;
      this.heard.clear();
    });
  }

  /**
   * Of several that play at once only the newest is heard, and nothing of a computer whose screen is
   * watched with its sound: the music is in that.
   */
  get playback(): { nick: string; stream: MediaStream } | null {
    const { watched } = useScreens.getState();
    const [nick, stream] =
      [...this.heard].findLast(([one, { active }]) => active && this.talk?.isThere(one)) ?? [];
    if (!nick || !stream || (watched?.hasSound && watched.nick === nick)) return null;
    return { nick, stream };
  }

  /** Of the talk that the user is in. */
  get life(): AbortSignal | null {
    return this.talk?.life ?? null;
  }

  /** Until it ends, or the talk does and ends it. False outside of one. */
  send({ stream, life, stop }: AppSoundCapture): boolean {
    const { talk, sessions } = this;
    const [track] = stream.getAudioTracks();
    if (!talk || !track || life.aborted) return false;
    talk.life.addEventListener('abort', stop, { signal: life });
    new Broadcast({ room: talk.room, track, sessions, life });
    this.show(stream);
    life.addEventListener('abort', () => this.show(null));
    return true;
  }

  private show(sent: MediaStream | null): void {
    this.sent = sent;
    this.talk?.onChange();
  }

  /** Takes what another device offers, as long as both are in the same talk. */
  answer({ room, nick }: OneWayOffer): OneWayTerms | null {
    const { talk } = this;
    if (talk?.room !== room || !talk.isThere(nick)) return null;
    let own: MediaStream | undefined;
    return {
      ...{ life: talk.life, media: {}, directions: { audio: 'recvonly' }, jitterMs: JITTER_MS },
      onStream: (stream) => {
        own = stream;
        this.heard.delete(nick);
        this.heard.set(nick, stream);
        talk.onChange();
      },
      onEnd: (why) => {
        if (own && this.heard.get(nick) === own) this.heard.delete(nick);
        talk.onChange();
        if (why === 'unreachable') showToast('Музыка робота Tunora не подключилась', TOPIC);
        if (why === 'broken') showToast('Музыка робота Tunora прервалась', TOPIC);
      },
    };
  }
}

export const cabinRobotRelay = new CabinRobotRelay();
