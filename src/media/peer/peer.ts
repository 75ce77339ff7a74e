import type { XmlElement } from '../../chats/stanza';
import { doubtLine } from '../../session/connection';
import { getLocalJid } from '../../session/runtime';
import type { JingleRole } from '../jingle/directions';
import { Picture } from '../jingle/picture';
import { sendJingle, sendTerminate } from '../jingle/send';
import { type Directions, JingleSession } from '../jingle/session';
import { reportConnection } from './connection-report';
import type { MediaEngine, MediaEngineOptions } from './engine';
import { reportHeartbeat } from './heartbeat';
import type { LogStep } from './report';
import { watchSilence } from './silence';

/**
 * Follows the connection and does something about it when it breaks. Calls between two have their
 * rules, rooms have others. "connecting" also says that the other side looks for a new path.
 */
export type Recovery = (state: RTCPeerConnectionState) => void;

/**
 * What is to travel: null leaves room for a track that may come later. Whoever has opened a track
 * also ends it, so many peers can borrow the same one.
 */
export interface PeerMedia {
  audio?: MediaStreamTrack | null;
  video?: MediaStreamTrack | null;
}

export interface PeerOptions extends Pick<MediaEngineOptions, 'certificate' | 'limits'> {
  /** A device, or an occupant of a room. */
  to: string;
  sid: string;
  role: JingleRole;
  iceServers: RTCIceServer[];
  media: PeerMedia;
  /** Who only shows says "sendonly", who only watches "recvonly"; else it goes both ways. */
  directions?: Directions;
  /** Stands first in the offer and says what it is for. */
  about?: readonly XmlElement[];
  /** Of many the report tells only the trouble. */
  isOneOfMany?: boolean;
  /** Ends the connection, but tells nobody. */
  life: AbortSignal;
  log: LogStep;
  recovery: Recovery;
  onRemoteStream(stream: MediaStream): void;
  /** Whether the other side shows something: by its own word, or by what arrives. */
  onRemoteVideo?(isShown: boolean): void;
  onIceState?(state: RTCIceConnectionState): void;
}

/** The connection to one device: how it is agreed, what it carries, how it fares. */
export class Peer {
  private readonly session: JingleSession;
  private readonly picture: Picture;
  private wasConnected = false;

  constructor(private readonly options: PeerOptions) {
    const { life, log, recovery, onIceState, ...others } = options;
    life.throwIfAborted();
    const report = reportConnection(log);
    this.session = new JingleSession({
      ...others,
      ...report,
      send: (action, children) => this.send(action, children),
      onIceConnectionState: (state) => {
        report.onIceConnectionState(state);
        onIceState?.(state);
      },
      onConnectionState: (state) => {
        report.onConnectionState(state);
        // Of a way that leads in one direction, silence tells nothing.
        if (state === 'connected' && !this.wasConnected && !options.directions) {
          this.wasConnected = true;
          const tell: LogStep = (level, ...step) => {
            if (level !== 'info' || !options.isOneOfMany) log(level, ...step);
          };
          reportHeartbeat(this.engine, life, tell, (isArriving) => {
            if (this.picture.takeEvidence(isArriving)) this.notePicture(isArriving);
          });
          // What takes the path away often takes the line to the server, too.
          watchSilence(this.engine, life, () => void doubtLine());
        }
        recovery(state);
      },
    });
    this.picture = new Picture(this.session);
    life.addEventListener('abort', () => this.engine.close());
  }

  get engine(): MediaEngine {
    return this.session.engine;
  }

  async initiate(): Promise<void> {
    const { media, directions } = this.options;
    for (const kind of ['audio', 'video'] as const) {
      const track = media[kind];
      if (track === undefined) continue;
      this.engine.pc.addTransceiver(track ?? kind, { direction: directions?.[kind] });
    }
    await this.session.initiate();
  }

  async answer(offer: XmlElement): Promise<void> {
    const { audio, video } = this.options.media;
    for (const track of [audio, video]) if (track) this.engine.pc.addTrack(track);
    await this.session.answer(offer, this.options.directions);
  }

  /** What the other side says while the session goes on. */
  async take(jingle: XmlElement): Promise<void> {
    const { session, picture } = this;
    const { log, recovery } = this.options;
    switch (jingle.attrs.action) {
      case 'session-accept':
        log('ok', 'собеседник прислал ответ медиа (session-accept)');
        return session.takeAnswer(jingle);
      case 'transport-info':
        return session.takeCandidates(jingle);
      case 'content-add':
        log('ok', 'собеседник включил видео (content-add) – принимаем');
        return picture.takeContentAdd(jingle);
      case 'content-accept':
      case 'content-reject':
        return picture.takeContentAnswer(jingle);
      case 'content-modify': {
        const isShown = picture.takeModification(jingle);
        return isShown === undefined ? undefined : this.notePicture(isShown);
      }
      case 'transport-replace':
        log('info', 'собеседник перезапускает ICE – отвечаем новыми реквизитами');
        recovery('connecting');
        return session.takeRestart(jingle);
      case 'transport-accept':
        log('ok', 'собеседник ответил новыми реквизитами ICE – проверяем пути');
        recovery('connecting');
        return session.takeRestartAnswer(jingle);
    }
  }

  /**
   * Offers another way to the other device; what travels on it stays as it is. Resolves once the offer
   * is there, and its outcome follows.
   */
  restart(): ReturnType<JingleSession['restart']> {
    return this.session.restart();
  }

  sendSound(track: MediaStreamTrack | null): Promise<boolean> {
    return this.engine.replaceAudio(track);
  }

  /** Tells the other side, too. */
  sendVideo(track: MediaStreamTrack | null): Promise<void> {
    return this.picture.show(track);
  }

  /** Tells the other side that it is over; resolves once it knows, or can't be told. */
  sayGoodbye(reason: string): Promise<void> {
    return sendTerminate(this.options.to, this.options.sid, reason);
  }

  private notePicture(isShown: boolean): void {
    const { log, onRemoteVideo } = this.options;
    log('info', isShown ? 'собеседник включил видео' : 'собеседник выключил видео');
    onRemoteVideo?.(isShown);
  }

  private async send(action: string, children: readonly XmlElement[]): Promise<void> {
    const { to, sid, role, log, life, about = [] } = this.options;
    if (action !== 'transport-info') log('info', `→ ${action}`, { sid, to });
    const ownJid = getLocalJid() ?? '';
    const parties =
      role === 'initiator' ? { initiator: ownJid } : { initiator: to, responder: ownJid };
    const isAboutSession = action.startsWith('session-');
    const all = action === 'session-initiate' ? [...about, ...children] : children;
    await sendJingle(to, { action, sid, ...(isAboutSession && parties) }, all, life);
  }
}
