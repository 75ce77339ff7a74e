import { newStanzaId, type XmlElement, xml } from '../../chats/stanza';
import type { BareJid } from '../../common/jid';
import type { JingleRole } from '../../media/jingle/directions';
import type { OfferOutcome } from '../../media/jingle/negotiation';
import { sendTerminate } from '../../media/jingle/send';
import type { IceServer } from '../../media/peer/ice-servers';
import { Peer, type PeerOptions } from '../../media/peer/peer';
import type { LogStep } from '../../media/peer/report';
import { isSilent } from '../../media/peer/silence';
import { createTimers } from '../../media/peer/timers';
import {
  followRefusals,
  hasRefusedDevice,
  isEveryDeviceChecked,
} from '../../omemo/devices-to-check';
import { errorText, Failure } from '../../platform/failure';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { Absence, RETURN_LIMIT_MS } from './absence';
import type { CabinPresence } from './cabin-state';
import { MUJI_NS } from './presence';

/** Of two who meet, one calls. The other one waits so long before he does it. */
const HIS_CALL_MS = 3_000;
/** An offer without an answer for so long has gone to a program that was ending. */
const STALE_OFFER_MS = 3_000;
/** Whoever comes and goes all the time would have the others send more than their lines take. */
const RENEWAL_PAUSE_MS = 3_000;
const CONNECT_LIMIT_MS = 20_000;
/** A path that has gone is often back by then. */
const RECHECK_MS = 4_000;
/** How long the other side may take to find a new path before this one begins anew. */
const HIS_REPAIR_MS = 12_000;
const RESTART_REPLY_MS = 5_000;
const RESTART_LIMIT_MS = 10_000;
const MOST_REPAIRS = 3;

export interface MemberOptions extends Pick<PeerOptions, 'limits'> {
  room: string;
  /** The name of his device in the room. */
  nick: string;
  person: BareJid | null;
  /** Of the two, this side calls and repairs. */
  leads: boolean;
  log: LogStep;
  /** What he is to hear. */
  sound(): MediaStreamTrack | null;
  /** What he is to see, if he watches. */
  picture(): MediaStreamTrack | null;
  iceServers(): Promise<IceServer[]>;
  /** Nobody can be told anything, so repairs wait. */
  isOffline(): boolean;
  onChange(): void;
  /** He has left, or won't come back. */
  onGone(): void;
  /** Whether he can be reached, whatever he says of himself. */
  onReach(isReached: boolean): void;
}

/** One attempt to connect, from its offer to its end. */
interface Session {
  sid: string;
  role: JingleRole;
  end: AbortController;
  peer: Promise<Peer>;
  sentAt: number;
  isDelivered: boolean;
  /** Both sides know what the other one can do. */
  isAgreed: boolean;
  wasConnected: boolean;
}

/**
 * Another device in the call, from the moment it shows there until it has left: who of the two calls,
 * who repairs what has broken, and when that is given up.
 */
export class Member {
  state: 'connecting' | 'active' | 'failed' = 'connecting';
  error: string | undefined;
  stream: MediaStream | null = null;
  /** What his device is, as long as it has ever said so. */
  platform: CabinPresence['plat'] = '';
  isMuted = false;
  isCameraOn = false;
  /** His device shows pictures, and he wants them. */
  isWatching = false;
  private readonly life = new AbortController();
  private readonly timers = createTimers(this.life.signal);
  private session: Session | undefined;
  private absence: Absence | null = null;
  /** Since the session has begun. */
  private hasNewRefusal = () => false;
  private seenAt = performance.now();
  private renewedAt = Number.NEGATIVE_INFINITY;
  private brokenAt = 0;
  private repairs = 0;
  private isRepairing = false;
  /** He was silent when a new path was offered to him. */
  private isAwaited = false;

  constructor(private readonly options: MemberOptions) {}

  get nick(): string {
    return this.options.nick;
  }

  get person(): BareJid | null {
    return this.options.person;
  }

  /** He doesn't show in the call any more, but may still be heard. */
  get isAway(): boolean {
    return this.absence !== null;
  }

  /** Nothing comes from him any more, and he doesn't show in the call either. */
  get isLost(): boolean {
    return this.absence?.isSilent ?? false;
  }

  /** He shows in the call, and is to be heard; if that lasts, where he comes and goes. */
  meet(isRestless = false): void {
    if (this.options.leads && !isRestless) this.call();
    else this.timers.start('call', HIS_CALL_MS, () => this.call());
  }

  /** He has said once more that he is in the call. */
  noteSeen(): void {
    const { log, isOffline } = this.options;
    this.seenAt = performance.now();
    const isBack = this.isAway;
    if (this.absence) {
      this.absence.end();
      this.absence = null;
      log('ok', 'вернулся');
      this.options.onChange();
    }
    if (isOffline()) return;
    if (this.isAwaited) {
      this.isAwaited = false;
      log('info', 'вернулся – ждём его починки');
      this.timers.start('repair', HIS_REPAIR_MS, () => this.renew());
    } else if (this.state === 'failed' || this.hasStaleOffer()) {
      log('info', 'вернулся – новая сессия');
      this.retry();
    } else if (isBack) {
      // Where both have moved, a path that was offered to him before has gone to his dead line.
      const pauseMs = this.renewedAt + RENEWAL_PAUSE_MS - performance.now();
      this.timers.start('path', Math.max(0, pauseMs), () => {
        this.renewedAt = performance.now();
        void this.renewSilentPath();
      });
    }
  }

  /** He shows in the call no more: the line to the server is gone, or he has hung up. */
  noteAbsent(isForGood: boolean): void {
    const { log, onChange, onGone } = this.options;
    if (this.isAway && !isForGood) return;
    if (isForGood || !this.session?.wasConnected || this.state === 'failed') {
      onGone();
      return;
    }
    log('info', 'пропал из комнаты – ждём');
    const readStats = async () => (await this.connection())?.engine.readStats();
    this.absence = new Absence({ readStats, onChange, onGone });
  }

  /** What kept the two apart may be over. */
  retry(): void {
    this.close('connectivity-error');
    this.repairs = 0;
    this.isRepairing = false;
    this.update('connecting');
    this.meet();
  }

  /**
   * The user has agreed to him, which he can't know: he would wait for ever. Or they have refused a
   * device of his. It may be this one, and then the next session can't be sealed for it.
   */
  noteTrust(): void {
    if (this.state === 'failed') this.beginAnew();
    else this.noteRefusals();
  }

  /** Whoever has the device now may not be its owner, and hears no more. */
  noteRefusals(): void {
    if (this.state !== 'failed' && this.hasNewRefusal()) this.retry();
  }

  /** The line to the server is back. Whoever was away repairs. */
  async resume(): Promise<void> {
    const { session } = this;
    const isConnected = await this.renewSilentPath();
    if (session !== this.session || isConnected) return;
    if (session?.wasConnected && this.state !== 'failed') {
      void this.repair('после обрыва связи', true);
    } else this.beginAnew();
  }

  takeOffer(sid: string, jingle: XmlElement): void {
    const { room, nick, log } = this.options;
    if (!this.mayAnswer()) {
      void sendTerminate(`${room}/${nick}`, sid, 'busy');
      return;
    }
    log('info', '← предложение');
    const session = this.open('responder', sid);
    void this.run(session, async (peer) => {
      await peer.answer(jingle);
      session.isAgreed = true;
    });
  }

  /** False for what belongs to no session with him. */
  take(sid: string, jingle: XmlElement): boolean {
    const { session } = this;
    if (!session || session.sid !== sid) return false;
    if (jingle.attrs.action === 'session-terminate') {
      this.options.log('info', 'закрыл сессию');
      this.close();
      // He has hung up. The room says so a moment later.
      if (jingle.getChild('reason')?.getChild('success')) {
        this.options.onGone();
        return true;
      }
      void this.repair('сессия закрыта', false);
      return true;
    }
    // He has slept meanwhile, and the two would look in vain for each other on the old path.
    if (this.state === 'failed' && this.hasStaleOffer()) {
      this.retry();
      return true;
    }
    void this.run(session, async (peer) => {
      await peer.take(jingle);
      if (jingle.attrs.action === 'session-accept') session.isAgreed = true;
    });
    return true;
  }

  async sendSound(track: MediaStreamTrack | null): Promise<void> {
    const peer = await this.connection();
    await peer?.sendSound(track);
  }

  /** There is room for it from the start, and the room's presence tells him that it comes. */
  async sendPicture(): Promise<void> {
    const peer = await this.connection();
    const picture = this.isWatching ? this.options.picture() : null;
    // The connection may end at this moment, and the next one asks again.
    await peer?.engine.replaceVideo(picture).catch(() => {});
  }

  /** How loud the user's own voice, or his, is on this connection: from 0 to 1. */
  async readLevel(whose: 'own' | 'his'): Promise<number> {
    const peer = await this.connection();
    const voice = peer?.engine.pc
      .getTransceivers()
      .find(({ receiver }) => receiver.track.kind === 'audio');
    const report = await (whose === 'own' ? voice?.sender : voice?.receiver)?.getStats();
    return report ? loudest(report) : 0;
  }

  /** Resolves once he knows, or can't be told. */
  async leave(reason: 'success' | 'connectivity-error'): Promise<void> {
    this.absence?.end();
    const goodbye = this.close(reason);
    this.life.abort();
    await goodbye;
  }

  private beginAnew(): void {
    this.repairs = 0;
    this.renew();
  }

  private call(): void {
    this.options.log('info', '→ звоним');
    const session = this.open('initiator', newStanzaId('rc'));
    void this.run(session, async (peer) => {
      session.sentAt = performance.now();
      await peer.initiate();
      session.isDelivered = true;
    });
  }

  private open(role: JingleRole, sid: string): Session {
    void this.close();
    const end = new AbortController();
    const session: Session = {
      ...{ sid, role, end, sentAt: 0 },
      ...{ isDelivered: false, isAgreed: false, wasConnected: false },
      peer: this.options.iceServers().then((iceServers) => this.connect(session, iceServers)),
    };
    this.session = session;
    this.hasNewRefusal = followRefusals(this.person);
    this.isRepairing = false;
    this.update('connecting');
    this.timers.start('limit', CONNECT_LIMIT_MS, () => void this.repair('сессия не сложилась'));
    return session;
  }

  private connect(session: Session, iceServers: IceServer[]): Peer {
    const { room, nick, log, sound, limits, onChange } = this.options;
    const { sid, role, end } = session;
    return new Peer({
      ...{ to: `${room}/${nick}`, sid, role, iceServers, log, limits },
      life: AbortSignal.any([this.life.signal, end.signal]),
      isOneOfMany: true,
      about: [xml('muji', { xmlns: MUJI_NS, room })],
      media: {
        // Another microphone may have taken its place when the offer is made.
        get audio() {
          return sound();
        },
        // Room for pictures from the start, as between two.
        video: null,
      },
      recovery: (state) => this.follow(session, state),
      onRemoteStream: (stream) => {
        // Another object each time, so that screens notice its new tracks.
        this.stream = new MediaStream(stream.getTracks());
        onChange();
      },
    });
  }

  private follow(session: Session, state: RTCPeerConnectionState): void {
    if (session !== this.session) return;
    if (state === 'connected') {
      session.wasConnected = true;
      for (const timer of ['limit', 'recheck', 'repair']) this.timers.stop(timer);
      this.brokenAt = 0;
      this.repairs = 0;
      this.isRepairing = false;
      this.isAwaited = false;
      this.update('active');
      if (!this.isAway) this.options.onReach(true);
      void this.sendPicture();
    }
    if (state === 'failed') {
      void this.repair(session.wasConnected ? 'ICE упал' : 'ICE не соединился');
    }
    if (state === 'disconnected' && session.wasConnected) {
      this.timers.start('recheck', RECHECK_MS, () => void this.repair('ICE пропал'));
    }
  }

  /** One side looks for another path or begins anew; the other one waits for that. */
  private async repair(why: string, leads = this.options.leads): Promise<void> {
    const { log, isOffline, onGone, onReach } = this.options;
    const { session } = this;
    this.brokenAt ||= performance.now();
    if (this.isAway) {
      onGone();
      return;
    }
    if (isOffline() || this.isRepairing || this.state === 'failed') return;
    if (this.repairs >= MOST_REPAIRS) {
      this.fail(
        session?.wasConnected
          ? 'Связь с участником потеряна'
          : 'Пир не отвечает – у собеседника старая версия без групповых звонков?',
      );
      onReach(false);
      return;
    }
    this.isRepairing = true;
    this.repairs += 1;
    log('info', `${why} – восстанавливаем`);
    this.update('connecting');
    if (!leads) this.timers.start('repair', HIS_REPAIR_MS, () => this.renew());
    else if (session?.wasConnected && session.isAgreed) await this.restart(session);
    else this.renew();
  }

  private async restart(session: Session): Promise<void> {
    const { log, isOffline } = this.options;
    const outcome = await Promise.race([this.offerPath(session), silence(RESTART_REPLY_MS)]);
    if (session !== this.session || !this.isRepairing) return;
    if (outcome === 'accepted' || outcome === 'interrupted') {
      log('ok', 'перезапуск ICE согласован');
      this.timers.start('repair', RESTART_LIMIT_MS, () => this.renew());
    } else if (isOffline()) {
      this.isRepairing = false;
      this.repairs -= 1;
    } else if (outcome === 'silence' && this.seenAt < this.brokenAt) {
      log('info', 'молчит – ждём, когда вернётся');
      this.isAwaited = true;
      this.timers.start('repair', RETURN_LIMIT_MS, () => this.renew());
    } else {
      log('info', 'перезапуск ICE не вышел');
      this.renew();
    }
  }

  /** The browser notices only later that a path has gone with the line. True while it still shows one. */
  private async renewSilentPath(): Promise<boolean> {
    const { session } = this;
    const engine = (await this.connection())?.engine;
    if (!session || session !== this.session) return false;
    if (engine?.pc.connectionState !== 'connected') return false;
    if (isSilent(engine)) void this.offerPath(session);
    return true;
  }

  private async offerPath(session: Session): Promise<OfferOutcome> {
    try {
      const peer = await session.peer;
      return await (await peer.restart()).outcome;
    } catch {
      return 'refused';
    }
  }

  /** In place of the session that has broken. */
  private renew(): void {
    this.isRepairing = false;
    this.isAwaited = false;
    if (this.options.isOffline()) return;
    this.options.log('info', 'новая сессия');
    void this.close('connectivity-error');
    this.call();
  }

  /** When both have called, the same one of the two calls counts on both sides. */
  private mayAnswer(): boolean {
    const { session } = this;
    if (!session || session.role === 'responder' || session.isAgreed) return true;
    // What was offered to him has gone to his program before it was started again.
    const isLost = !session.isDelivered && session.sentAt > 0 && this.seenAt > session.sentAt;
    return this.state === 'failed' || isLost || !this.options.leads;
  }

  private hasStaleOffer(): boolean {
    const { session } = this;
    const isOpen = session?.role === 'initiator' && !session.isDelivered && session.sentAt > 0;
    return isOpen && performance.now() - session.sentAt >= STALE_OFFER_MS;
  }

  private async connection(): Promise<Peer | undefined> {
    return this.session?.peer.catch(() => undefined);
  }

  private async run(session: Session, work: (peer: Peer) => Promise<void>): Promise<void> {
    try {
      await work(await session.peer);
    } catch (error) {
      if (session !== this.session || this.life.signal.aborted) return;
      // The two hear each other, so a change that went wrong leaves them as they were.
      if (session.wasConnected) this.options.log('warn', errorText(error));
      else this.fail(this.textOf(error));
    }
  }

  private fail(error: string): void {
    this.options.log('error', error);
    this.isRepairing = false;
    for (const timer of ['call', 'limit', 'recheck', 'repair']) this.timers.stop(timer);
    this.update('failed', error);
  }

  /** Devices open nothing of people and devices that their user hasn't agreed to. */
  private textOf(error: unknown): string {
    const { person } = this.options;
    const isUnknownHere = error instanceof Failure && error.code === 'call_member_unknown';
    const isUnknownThere = error instanceof StanzaRefusal && error.condition === 'not-authorized';
    // Nor is anything sealed for a device that this user hasn't compared.
    if (isUnknownHere || (isUnknownThere && person && !isEveryDeviceChecked(person))) {
      return 'Ждёт вашего подтверждения';
    }
    if (isUnknownThere) return 'Там ещё не подтвердили вас или это устройство';
    const { code = '' } = error instanceof Failure ? error : {};
    if (code === 'call_not_sealed' && person && hasRefusedDevice(person)) {
      return 'Вы не доверяете этому устройству';
    }
    // It was his device that was asked, and the server has only passed that on.
    return code === 'no_answer' ? 'Не отвечает' : errorText(error);
  }

  private async close(reason?: string): Promise<void> {
    const { session } = this;
    for (const timer of ['call', 'limit', 'recheck', 'repair']) this.timers.stop(timer);
    if (!session) return;
    this.session = undefined;
    this.stream = null;
    session.end.abort();
    const { room, nick, isOffline } = this.options;
    if (reason && !isOffline()) await sendTerminate(`${room}/${nick}`, session.sid, reason);
  }

  private update(state: Member['state'], error?: string): void {
    if (state === this.state && error === this.error) return;
    this.state = state;
    this.error = error;
    this.options.onChange();
  }
}

function loudest(report: RTCStatsReport): number {
  const entries = [...(report as ReadonlyMap<string, { audioLevel?: number }>).values()];
  return Math.max(0, ...entries.map(({ audioLevel = 0 }) => audioLevel));
}

function silence(limitMs: number): Promise<'silence'> {
  return new Promise((resolve) => setTimeout(() => resolve('silence'), limitMs));
}
