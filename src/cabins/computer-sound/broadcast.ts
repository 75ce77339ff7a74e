import { type RoomCallPeer, useRoomCall } from '../../calls/group/manager';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { createTimers } from '../../media/peer/timers';
import type { OneWaySession } from '../one-way/session';
import type { OneWaySessions } from '../one-way/sessions';

const BITRATE = 128_000;
/** Whoever hangs up is on the list for a moment longer. */
const RETRY_MS = 3_000;
const MOST_TRIES = 3;

const ONE_IS_DEAF = 'Tunora не донёс музыку до одного человека в каюте';

interface BroadcastOptions {
  room: BareJid;
  track: MediaStreamTrack;
  sessions: Pick<OneWaySessions, 'offer'>;
  life: AbortSignal;
}

/** The way to one device in the talk. */
interface Line {
  session: OneWaySession | null;
  /** In a row. */
  failures: number;
  /** The talk with it has broken since, and so may this have, though nobody knows yet. */
  isDoubtful: boolean;
}

/**
 * Lets everybody in the talk hear a track, also who comes later and who comes back. The user's other
 * devices get none: they stand beside this computer, and it would sound twice.
 */
export class Broadcast {
  private readonly lines = new Map<string, Line>();
  private readonly timers;

  constructor(private readonly options: BroadcastOptions) {
    const { life } = options;
    this.timers = createTimers(life);
    const stop = useRoomCall.subscribe(() => this.follow());
    life.addEventListener('abort', stop);
    this.follow();
  }

  private follow(): void {
    const { call } = useRoomCall.getState();
    if (this.options.life.aborted || call?.room !== this.options.room) return;
    const account = useSession.getState().jid;
    const others = call.peers.filter(({ person }) => person !== account);
    for (const [nick, { session }] of this.lines) {
      if (others.some((one) => one.nick === nick)) continue;
      this.lines.delete(nick);
      this.timers.stop(nick);
      void session?.close('success');
    }
    // Without a line to the server nothing can be agreed; what plays goes on.
    if (!call.isOffline) for (const other of others) this.serve(other);
  }

  private serve({ nick, state }: RoomCallPeer): void {
    const line = this.lines.get(nick) ?? { session: null, failures: 0, isDoubtful: false };
    this.lines.set(nick, line);
    if (state !== 'active') {
      line.isDoubtful = true;
      return;
    }
    if (line.isDoubtful) {
      line.isDoubtful = false;
      line.failures = 0;
      this.timers.stop(nick);
      if (line.session && !line.session.isConnected) {
        void line.session.close('success');
        line.session = null;
      }
    }
    const mayTry = !this.timers.isRunning(nick) && line.failures < MOST_TRIES;
    if (!line.session && mayTry) this.offer(nick, line);
  }

  private offer(nick: string, line: Line): void {
    const { room, track, sessions, life } = this.options;
    const session = sessions.offer(room, nick, {
      ...{ life, media: { audio: track }, directions: { audio: 'sendonly' } },
      limits: () => ({ priority: 'high', maxBitrate: BITRATE }),
      onEnd: (why) => {
        if (line.session !== session) return;
        line.session = null;
        line.failures = why === 'broken' ? 1 : line.failures + 1;
        if (line.failures === MOST_TRIES) showToast(ONE_IS_DEAF);
        this.timers.start(nick, RETRY_MS, () => this.follow());
      },
    });
    line.session = session;
  }
}
