import { onMujiPresence } from '../../calls/group/presence';
import { liveRoom, useLive } from '../../chats/live-rooms';
import type { XmlElement } from '../../chats/stanza';
import { type BareJid, bareJid, jidResource } from '../../common/jid';
import type { JingleRole } from '../../media/jingle/directions';
import { sendTerminate } from '../../media/jingle/send';
import type { IceServer } from '../../media/peer/ice-servers';
import { Peer, type PeerOptions } from '../../media/peer/peer';
import { logCallStep } from '../../media/peer/report';
import { createTimers } from '../../media/peer/timers';
import { followRefusals } from '../../omemo/devices-to-check';
import { errorText } from '../../platform/failure';
import { useSettings } from '../../platform/settings';

const CONNECT_LIMIT_MS = 20_000;
/** A line that has broken is back by then. Nobody watches or plays who can't be seen in the cabin. */
const AWAY_LIMIT_MS = 60_000;

/** Why a session has ended though its own side had not meant it to. */
export type OneWayEnd = 'over' | 'refused' | 'unreachable' | 'broken';

export interface OneWayTerms extends Pick<PeerOptions, 'media' | 'limits'> {
  /** What isn't named here doesn't travel at all. */
  directions: { audio?: 'sendonly' | 'recvonly'; video?: 'sendonly' | 'recvonly' };
  /** Ends the session, and the other side hears of it. */
  life: AbortSignal;
  /** What is received may wait so long, in order to play evenly. */
  jitterMs?: number;
  onStream?(stream: MediaStream): void;
  onEnd(why: OneWayEnd, error?: unknown): void;
}

interface SessionOptions extends OneWayTerms {
  /** An occupant of a room. */
  to: string;
  sid: string;
  role: JingleRole;
  about?: readonly XmlElement[];
  iceServers: Promise<IceServer[]>;
}

/** Media on its way from one device in a cabin to another, or being agreed on. */
export class OneWaySession {
  private readonly end = new AbortController();
  private readonly timers = createTimers(this.end.signal);
  private readonly peer: Promise<Peer>;
  private state: RTCPeerConnectionState = 'new';
  private wasConnected = false;
  private readonly room: BareJid;
  private readonly person: BareJid | null;
  private readonly hasNewRefusal: () => boolean;

  constructor(private readonly options: SessionOptions) {
    const { life, iceServers, to } = options;
    const { signal } = this.end;
    this.room = bareJid(to) as BareJid;
    this.person = liveRoom(this.room).occupants.get(this.nick) ?? null;
    this.hasNewRefusal = followRefusals(this.person);
    this.peer = iceServers.then((servers) => this.connect(servers));
    this.peer.catch(() => {});
    this.timers.start('connect', CONNECT_LIMIT_MS, () => this.fail('connectivity-error'));
    life.addEventListener('abort', () => void this.close('success'), { signal });
    const stops = [
      useLive.subscribe(() => this.noteRoom()),
      useSettings.subscribe(({ omemoDeviceTrust }, before) => {
        if (omemoDeviceTrust !== before.omemoDeviceTrust) this.noteTrust();
      }),
      onMujiPresence((room, nick, { isPutOut }) => {
        if (isPutOut && room === this.room && nick === this.nick) this.noteGone();
      }),
    ];
    signal.addEventListener('abort', () => {
      for (const stop of stops) stop();
    });
    if (life.aborted) void this.close();
  }

  get to(): string {
    return this.options.to;
  }

  get sid(): string {
    return this.options.sid;
  }

  get role(): JingleRole {
    return this.options.role;
  }

  get nick(): string {
    return jidResource(this.to);
  }

  get isConnected(): boolean {
    return this.state === 'connected';
  }

  /** Aborted when the session is over, however it has ended. */
  get over(): AbortSignal {
    return this.end.signal;
  }

  initiate(): Promise<void> {
    return this.run((peer) => peer.initiate());
  }

  answer(offer: XmlElement): Promise<void> {
    return this.run((peer) => peer.answer(offer));
  }

  take(jingle: XmlElement): void {
    if (jingle.attrs.action !== 'session-terminate') {
      void this.run((peer) => peer.take(jingle));
      return;
    }
    const reason = jingle.getChild('reason')?.getChildElements()[0]?.name;
    void this.close();
    if (reason === 'success') this.options.onEnd('over');
    else if (reason === 'decline') this.options.onEnd('refused');
    else this.options.onEnd(this.wasConnected ? 'broken' : 'unreachable');
  }

  /** In place of the track of the same kind; nobody has to agree on it anew. */
  async replace(track: MediaStreamTrack): Promise<void> {
    const peer = await this.peer;
    if (track.kind === 'audio') await peer.engine.replaceAudio(track);
    else await peer.engine.replaceVideo(track);
  }

  /** Whether any sound has come in the last ten seconds. The track doesn't tell when it is taken away. */
  async hasSound(): Promise<boolean> {
    const { engine } = await this.peer;
    return engine.pc
      .getReceivers()
      .some((one) => one.track.kind === 'audio' && one.getSynchronizationSources().length > 0);
  }

  /** Somebody has decided about a device. If it was this one, nothing more can be agreed with it. */
  noteTrust(): void {
    if (this.hasNewRefusal()) this.fail('connectivity-error');
  }

  /** What `limits` says now holds from now on. */
  async tune(): Promise<void> {
    const peer = await this.peer.catch(() => undefined);
    await peer?.engine.tuneSenders();
  }

  /** Resolves when the other side knows, or can't be told. With no reason it isn't told. */
  async close(reason?: string): Promise<void> {
    if (this.end.signal.aborted) return;
    this.end.abort();
    if (reason) await sendTerminate(this.to, this.sid, reason);
  }

  private connect(iceServers: IceServer[]): Peer {
    const { directions, onStream } = this.options;
    return new Peer({
      ...this.options,
      iceServers,
      directions: { audio: 'inactive', video: 'inactive', ...directions },
      isOneOfMany: true,
      life: this.end.signal,
      log: (level, text, data) => logCallStep(level, `${this.sid} ${this.nick}: ${text}`, data),
      recovery: (state) => void this.follow(state),
      onRemoteStream: (stream) => onStream?.(new MediaStream(stream.getTracks())),
    });
  }

  private async follow(state: RTCPeerConnectionState): Promise<void> {
    this.state = state;
    if (state === 'connected') {
      this.wasConnected = true;
      this.timers.stop('connect');
      const { jitterMs } = this.options;
      const receivers = jitterMs === undefined ? [] : (await this.peer).engine.pc.getReceivers();
      for (const receiver of receivers) Object.assign(receiver, { jitterBufferTarget: jitterMs });
    }
    if (state === 'failed') this.fail('connectivity-error');
    this.noteRoom();
  }

  /** Whoever neither sends anything nor shows in the room has closed the application. */
  private noteRoom(): void {
    const { isJoined, occupants } = liveRoom(this.room);
    if (!isJoined || this.end.signal.aborted) return;
    if (occupants.has(this.nick)) {
      this.timers.stop('away');
      // His name there is somebody else's now.
      if ((occupants.get(this.nick) ?? this.person) !== this.person) this.noteGone();
    } else if (this.state === 'disconnected') this.noteGone();
    else if (!this.timers.isRunning('away')) {
      this.timers.start('away', AWAY_LIMIT_MS, () => this.noteGone());
    }
  }

  private noteGone(): void {
    void this.close();
    this.options.onEnd('over');
  }

  private async run(step: (peer: Peer) => Promise<void>): Promise<void> {
    try {
      await step(await this.peer);
    } catch (error) {
      if (this.end.signal.aborted) return;
      logCallStep('warn', `${this.sid} ${this.nick}: ${errorText(error)}`);
      this.fail('failed-application', error);
    }
  }

  private fail(reason: string, error?: unknown): void {
    void this.close(reason);
    this.options.onEnd(this.wasConnected ? 'broken' : 'unreachable', error);
  }
}
