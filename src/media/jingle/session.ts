import { type XmlElement, xml } from '../../chats/stanza';
import { Failure } from '../../platform/failure';
import { MediaEngine, type MediaEngineOptions } from '../engine';
import { candidateToJingle, jingleCandidateLine } from './candidates';
import { iceTransport, sdpIceCredentials } from './credentials';
import { type JingleRole, otherRole, sendersFor, sendsUnder } from './directions';
import { establishedSetup, newTransports, withNewTransports } from './restart';
import { sdpToJingle } from './to-jingle';
import { jingleAnswerToSdp, jingleToSdp } from './to-sdp';

export interface JingleSessionOptions extends MediaEngineOptions {
  role: JingleRole;
  /** Brings one action to the other device; resolves once it is there. */
  send(action: string, children: readonly XmlElement[]): Promise<void>;
}

/** A connection whose descriptions and addresses travel as Jingle. */
export class JingleSession {
  readonly engine: MediaEngine;
  /** Own addresses, until the other device knows what they belong to. */
  private waiting: RTCIceCandidate[] | null = [];
  private peerShows = false;

  constructor(private readonly options: JingleSessionOptions) {
    this.engine = new MediaEngine({
      ...options,
      onIceCandidate: (candidate) => {
        options.onIceCandidate?.(candidate);
        if (this.waiting) this.waiting.push(candidate);
        else this.sendCandidate(candidate);
      },
    });
  }

  /** Offers what the engine's transceivers carry. */
  async initiate(): Promise<void> {
    await this.describe('session-initiate', await this.engine.createOffer());
  }

  async answer(initiate: XmlElement): Promise<void> {
    const offer = jingleToSdp(initiate, 'offer', 'initiator');
    await this.engine.setRemoteDescription({ type: 'offer', sdp: offer });
    // Whatever is offered may be used both ways, now or later.
    for (const transceiver of this.engine.pc.getTransceivers()) transceiver.direction = 'sendrecv';
    await this.describe('session-accept', await this.engine.createAnswer());
  }

  /** A repeated answer changes nothing. */
  async takeAnswer(accept: XmlElement): Promise<void> {
    const { pc } = this.engine;
    if (pc.signalingState !== 'have-local-offer') return;
    const sdp = jingleAnswerToSdp(accept, pc.localDescription?.sdp ?? '');
    await this.engine.setRemoteDescription({ type: 'answer', sdp });
  }

  /** Looks for another way to the other device; what travels on it stays as it is. */
  async restart(): Promise<void> {
    this.waiting = [];
    const offer = await this.engine.createOffer({ iceRestart: true });
    await this.tell('transport-replace', newTransports(offer, 'offer'), offer);
  }

  /** The other device looks for another way. When both do, the initiator's attempt counts. */
  async takeRestart(replace: XmlElement): Promise<void> {
    const { pc } = this.engine;
    const isMutual = pc.signalingState === 'have-local-offer';
    if (isMutual && this.options.role === 'initiator') return;
    if (isMutual) await pc.setLocalDescription({ type: 'rollback' });
    await this.engine.setRemoteDescription({ type: 'offer', sdp: this.renewed(replace) });
    this.waiting = [];
    const answer = await this.engine.createAnswer();
    await this.tell('transport-accept', newTransports(answer, 'answer'), answer);
  }

  async takeRestartAnswer(accept: XmlElement): Promise<void> {
    if (this.engine.pc.signalingState !== 'have-local-offer') return;
    await this.engine.setRemoteDescription({ type: 'answer', sdp: this.renewed(accept) });
  }

  /**
   * Sends this picture from now on, or none. The room for it was agreed at the start, so nobody has
   * to agree now, and the other device is only told.
   */
  async showVideo(track: MediaStreamTrack | null): Promise<void> {
    const video = this.videoTransceiver();
    if (!video) throw new Failure('video_unsupported');
    await video.sender.replaceTrack(track);
    await this.engine.tuneSenders();
    const senders = sendersFor(this.options.role, track !== null, this.peerShows);
    const content = xml('content', { creator: 'initiator', name: video.mid, senders });
    await this.options.send('content-modify', [content]);
  }

  /** Whether the other device shows something now; undefined when it didn't speak of the picture. */
  takeModification(modify: XmlElement): boolean | undefined {
    const mid = this.videoTransceiver()?.mid;
    const content = modify.getChildren('content').find(({ attrs }) => attrs.name === mid);
    if (!content) return undefined;
    this.peerShows = sendsUnder(content.attrs.senders, otherRole(this.options.role));
    return this.peerShows;
  }

  takeCandidates(transportInfo: XmlElement): void {
    for (const content of transportInfo.getChildren('content')) {
      const transport = iceTransport(content);
      for (const { attrs } of transport?.getChildren('candidate') ?? []) {
        void this.engine.addIceCandidate({
          candidate: jingleCandidateLine(attrs),
          // All sections share one path, and the first one always exists.
          sdpMLineIndex: 0,
          usernameFragment: transport?.attrs.ufrag ?? null,
        });
      }
    }
  }

  private async describe(action: string, sdp: string): Promise<void> {
    const { contents, group } = sdpToJingle(sdp, this.options.role, true);
    await this.tell(action, group ? [group, ...contents] : contents, sdp);
  }

  /** Sends a description, and then the addresses that were found after it. */
  private async tell(action: string, children: XmlElement[], sdp: string): Promise<void> {
    await this.options.send(action, children);
    const waiting = this.waiting ?? [];
    this.waiting = null;
    for (const candidate of waiting) {
      const [address = ''] = candidate.candidate.split(' typ ');
      if (!sdp.includes(address)) this.sendCandidate(candidate);
    }
  }

  private videoTransceiver(): RTCRtpTransceiver | undefined {
    const { pc } = this.engine;
    return pc.getTransceivers().find(({ mid, receiver }) => mid && receiver.track.kind === 'video');
  }

  private renewed(jingle: XmlElement): string {
    const { localDescription, remoteDescription } = this.engine.pc;
    const remote = remoteDescription?.sdp ?? '';
    return withNewTransports(remote, jingle, establishedSetup(localDescription?.sdp ?? '', remote));
  }

  private sendCandidate({ candidate, sdpMid }: RTCIceCandidate): void {
    const credentials = sdpIceCredentials(this.engine.pc.localDescription?.sdp ?? '');
    const content = candidateToJingle(sdpMid ?? '0', candidate, credentials);
    // One that is lost is one way less; the others remain.
    if (content) void this.options.send('transport-info', [content]).catch(() => {});
  }
}
