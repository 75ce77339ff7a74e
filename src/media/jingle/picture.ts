import { parse } from 'sdp-transform';
import { type XmlElement, xml } from '../../chats/stanza';
import { Failure } from '../../platform/failure';
import { alongOffer, withAddedSection } from './added-section';
import { otherRole, sendersFor, sendsUnder } from './directions';
import type { JingleSession } from './session';
import { sdpToJingle, sectionMid } from './to-jingle';
import { contentMedia } from './to-sdp';

/** Whoever doesn't answer can't show pictures. */
const ROOM_LIMIT_MS = 12_000;
const MOST_QUESTIONS = 3;
/** What arrives is looked at over five seconds, and may be a moment later than the word about it. */
const WORD_HOLDS_MS = 6_000;
/** After a break of the path sound comes back first. */
const EMPTY_LOOKS = 2;

/**
 * What each side of a session may show at any time. Mostly there is room for it from the start, and
 * the other device is only told. One that has left none is asked.
 */
export class Picture {
  private peerShows = false;
  private toldAt = Number.NEGATIVE_INFINITY;
  private emptyLooks = 0;
  /** The name of the room that the other device is asked for. */
  private asked: string | null = null;

  constructor(private readonly session: JingleSession) {}

  /** Sends this from now on, or nothing. */
  async show(track: MediaStreamTrack | null): Promise<void> {
    const { engine, options } = this.session;
    if (track && !this.room) {
      await this.askForRoom().catch((error) => {
        // The other side's own wish may have made it.
        if (!this.room) throw error;
      });
    }
    const { room } = this;
    if (!room) return;
    await engine.replaceVideo(track);
    const senders = sendersFor(options.role, track !== null, this.peerShows);
    const content = xml('content', { creator: 'initiator', name: room.mid, senders });
    await options.send('content-modify', [content]);
  }

  /** Whether the other device shows something now; undefined when it didn't speak of the picture. */
  takeModification(modify: XmlElement): boolean | undefined {
    const mid = this.room?.mid;
    const content = modify.getChildren('content').find(({ attrs }) => attrs.name === mid);
    if (!content) return undefined;
    this.peerShows = sendsUnder(content.attrs.senders, otherRole(this.session.options.role));
    this.toldAt = performance.now();
    return this.peerShows;
  }

  /**
   * What arrives tells the same as the other device's word, which is lost when its line to the server
   * is down. Says whether that is news.
   */
  takeEvidence(isArriving: boolean): boolean {
    this.emptyLooks = isArriving ? 0 : this.emptyLooks + 1;
    const isSure = isArriving || this.emptyLooks >= EMPTY_LOOKS;
    const isSettled = performance.now() - this.toldAt > WORD_HOLDS_MS;
    if (!isSure || !isSettled || isArriving === this.peerShows) return false;
    this.peerShows = isArriving;
    return true;
  }

  /** The other device asks for room. */
  async takeContentAdd(add: XmlElement): Promise<void> {
    const { engine, negotiation, options } = this.session;
    const [content, ...more] = add.getChildren('content');
    const { name = '', creator = otherRole(options.role) } = content?.attrs ?? {};
    const isPossible = content && name && more.length === 0 && contentMedia(content) === 'video';
    if (isPossible && !this.room) {
      const isTaken = await negotiation.takeOffer(
        () => this.withRoom(content, 'offer', name),
        (sdp) => this.tell('content-accept', sdp, name, creator),
        () => {
          const room = engine.pc.getTransceivers().find(({ mid }) => mid === name);
          if (room) room.direction = 'sendrecv';
        },
      );
      if (isTaken) return;
    }
    const reason = xml('reason', null, xml('failed-application'));
    await options.send('content-reject', [reason, xml('content', { creator, name })]);
  }

  async takeContentAnswer(answer: XmlElement): Promise<void> {
    const { negotiation } = this.session;
    const { asked } = this;
    const content = answer.getChild('content');
    if (!asked || (content?.attrs.name ?? asked) !== asked) return;
    if (!content || answer.attrs.action !== 'content-accept') return negotiation.withdraw('room');
    await negotiation.takeAnswer('room', (offer) =>
      alongOffer(this.withRoom(content, 'answer', asked), offer),
    );
  }

  private async askForRoom(): Promise<void> {
    const { engine, negotiation, options } = this.session;
    let outcome = 'interrupted';
    for (let count = 0; count < MOST_QUESTIONS && outcome === 'interrupted'; count++) {
      const offer = await negotiation.offer(
        'room',
        () => {
          if (this.room) throw new Error('there is room already');
          if (!engine.pc.getTransceivers().some(isUnused)) engine.pc.addTransceiver('video');
          return engine.draftOffer();
        },
        (sdp) => {
          const known = engine.pc.getTransceivers().map(({ mid }) => mid);
          const sections = parse(sdp).media.map(sectionMid);
          this.asked = sections.find((mid) => !known.includes(mid)) ?? '';
          return this.tell('content-add', sdp, this.asked, options.role);
        },
      );
      const giveUp = () => negotiation.withdraw('room', offer);
      const timer = setTimeout(giveUp, ROOM_LIMIT_MS);
      outcome = await offer.outcome;
      clearTimeout(timer);
      if (outcome === 'accepted') return;
    }
    throw new Failure('video_unsupported');
  }

  /** One new section, and how all of them hang together. */
  private async tell(action: string, sdp: string, mid: string, creator: string): Promise<void> {
    const { contents, group } = sdpToJingle(sdp, this.session.options.role, false);
    const room = contents.filter(({ attrs }) => attrs.name === mid);
    for (const { attrs } of room) attrs.creator = creator;
    await this.session.tell(action, group ? [group, ...room] : room, sdp);
  }

  private withRoom(content: XmlElement, kind: 'offer' | 'answer', mid: string): string {
    const { engine, options } = this.session;
    const author = otherRole(options.role);
    const added = { content, kind, author, mid, setup: this.session.remoteSetup() };
    return withAddedSection(engine.pc.remoteDescription?.sdp ?? '', added);
  }

  /** The section that both sides have agreed to. */
  private get room(): RTCRtpTransceiver | undefined {
    return this.session.engine.pc.getTransceivers().find(({ currentDirection, receiver }) => {
      const isAgreed = currentDirection !== null && currentDirection !== 'stopped';
      return isAgreed && receiver.track.kind === 'video';
    });
  }
}

function isUnused({ direction, currentDirection, receiver }: RTCRtpTransceiver): boolean {
  return receiver.track.kind === 'video' && direction !== 'stopped' && currentDirection === null;
}
