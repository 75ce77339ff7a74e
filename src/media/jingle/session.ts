import { type XmlElement, xml } from '../../chats/stanza';
import { Failure } from '../../platform/failure';
import { MediaEngine, type MediaEngineOptions } from '../peer/engine';
import { alongOffer, withAddedSection } from './added-section';
import { candidateToJingle, jingleCandidateLine } from './candidates';
import { iceTransport, sdpIceCredentials } from './credentials';
import { type JingleRole, otherRole, sendersFor, sendsUnder } from './directions';
import { establishedSetup, newTransports, withNewTransports } from './restart';
import { sdpToJingle } from './to-jingle';
import { contentMedia, jingleAnswerToSdp, jingleToSdp } from './to-sdp';

/** Whoever doesn't answer can't show pictures. */
const ROOM_LIMIT_MS = 12_000;
const SETTLE_LIMIT_MS = 3_000;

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
  /** Room for a picture that the other device has yet to agree to. */
  private answerRoom: (content: XmlElement | null) => void = () => {};
  /** Left over from a refusal. The browser names no other one any more, so it is used again. */
  private spare: RTCRtpTransceiver | null = null;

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
    const { localDescription } = this.engine.pc;
    const sdp = alongOffer(this.renewed(accept), localDescription?.sdp ?? '');
    await this.engine.setRemoteDescription({ type: 'answer', sdp });
    // It was refused with the offer.
    this.spare = null;
  }

  /**
   * Sends this picture from now on, or none. Mostly the room for it was agreed at the start, and the
   * other device is only told; one that has left none is asked now.
   */
  async showVideo(track: MediaStreamTrack | null): Promise<void> {
    if (!this.videoTransceiver() && track) await this.askForRoom();
    const video = this.videoTransceiver();
    if (!video) return;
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

  /** The other device wants to show something in a call that has no room for it yet. */
  async takeContentAdd(add: XmlElement): Promise<void> {
    const { pc } = this.engine;
    const [content, ...more] = add.getChildren('content');
    const mid = content?.attrs.name ?? '';
    const isPossible = content && mid && more.length === 0 && contentMedia(content) === 'video';
    // When both ask at once, the initiator's question counts.
    const isMutual = pc.signalingState === 'have-local-offer';
    const { role, send } = this.options;
    if (!isPossible || this.videoTransceiver() || (isMutual && role === 'initiator')) {
      await send('content-reject', [xml('reason', null, xml('failed-application'))]);
      return;
    }
    if (isMutual) await pc.setLocalDescription({ type: 'rollback' });
    await this.engine.setRemoteDescription(this.withRoom(content, 'offer', mid));
    for (const transceiver of pc.getTransceivers()) {
      if (transceiver.mid === mid) transceiver.direction = 'sendrecv';
    }
    const answer = await this.engine.createAnswer();
    await send('content-accept', roomContents(answer, role, mid, content.attrs.creator));
    this.answerRoom(null);
  }

  takeContentAnswer(answer: XmlElement): void {
    const isAccepted = answer.attrs.action === 'content-accept';
    this.answerRoom(isAccepted ? (answer.getChild('content') ?? null) : null);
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

  private async askForRoom(): Promise<void> {
    const { pc } = this.engine;
    const { role } = this.options;
    await until(() => pc.signalingState === 'stable');
    const room = this.spare ?? pc.addTransceiver('video');
    this.spare = room;
    this.waiting = [];
    const offer = await this.engine.createOffer();
    const mid = room.mid ?? '';
    // Else the other one's wish has come first, and makes the room.
    if (pc.signalingState === 'have-local-offer') {
      const answered = new Promise<XmlElement | null>((resolve) => {
        this.answerRoom = resolve;
        setTimeout(() => resolve(null), ROOM_LIMIT_MS);
      });
      await this.tell('content-add', roomContents(offer, role, mid), offer);
      const content = await answered;
      if (content) {
        await this.engine.setRemoteDescription(this.withRoom(content, 'answer', mid));
        this.spare = null;
        return;
      }
    }
    // A refusal may mean that the other one has asked as well: then there is room in a moment.
    if (role === 'responder') await until(() => this.videoTransceiver() !== undefined);
    if (!this.videoTransceiver()) {
      if (pc.signalingState === 'have-local-offer') {
        await pc.setLocalDescription({ type: 'rollback' });
      }
      throw new Failure('video_unsupported');
    }
    if (this.videoTransceiver() !== room) room.stop();
    this.spare = null;
  }

  private withRoom(content: XmlElement, type: 'offer' | 'answer', mid: string) {
    const { localDescription, remoteDescription } = this.engine.pc;
    const author = otherRole(this.options.role);
    const remote = remoteDescription?.sdp ?? '';
    const added = { content, kind: type, author, mid, setup: this.remoteSetup() };
    const sdp = withAddedSection(remote, added);
    return { type, sdp: type === 'answer' ? alongOffer(sdp, localDescription?.sdp ?? '') : sdp };
  }

  /** Once both sides have agreed to it. */
  private videoTransceiver(): RTCRtpTransceiver | undefined {
    return this.engine.pc.getTransceivers().find(({ currentDirection, receiver }) => {
      const isAgreed = currentDirection !== null && currentDirection !== 'stopped';
      return isAgreed && receiver.track.kind === 'video';
    });
  }

  private renewed(jingle: XmlElement): string {
    const { remoteDescription } = this.engine.pc;
    return withNewTransports(remoteDescription?.sdp ?? '', jingle, this.remoteSetup());
  }

  private remoteSetup(): 'active' | 'passive' {
    // An own offer under way doesn't say who began the sealed connection.
    const { currentLocalDescription, remoteDescription } = this.engine.pc;
    return establishedSetup(currentLocalDescription?.sdp ?? '', remoteDescription?.sdp ?? '');
  }

  private sendCandidate({ candidate, sdpMid }: RTCIceCandidate): void {
    const credentials = sdpIceCredentials(this.engine.pc.localDescription?.sdp ?? '');
    const content = candidateToJingle(sdpMid ?? '0', candidate, credentials);
    // One that is lost is one way less; the others remain.
    if (content) void this.options.send('transport-info', [content]).catch(() => {});
  }
}

/** One new section, and how all of them hang together. */
function roomContents(
  sdp: string,
  role: JingleRole,
  mid: string,
  creator: string = role,
): XmlElement[] {
  const { contents, group } = sdpToJingle(sdp, role, false);
  const room = contents.filter(({ attrs }) => attrs.name === mid);
  for (const { attrs } of room) attrs.creator = creator;
  return group ? [group, ...room] : room;
}

async function until(isSo: () => boolean): Promise<void> {
  const deadline = performance.now() + SETTLE_LIMIT_MS;
  while (!isSo() && performance.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}
