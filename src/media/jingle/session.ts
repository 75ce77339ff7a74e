import type { XmlElement } from '../../chats/stanza';
import { MediaEngine, type MediaEngineOptions } from '../peer/engine';
import { alongOffer } from './added-section';
import { jingleCandidateLine } from './candidates';
import { iceTransport, pathTransport } from './credentials';
import type { Direction, JingleRole } from './directions';
import { Negotiation, type OfferOutcome } from './negotiation';
import { OwnAddresses } from './own-addresses';
import { establishedSetup, withNewTransports } from './restart';
import { sdpToJingle, sdpToPath } from './to-jingle';
import { jingleAnswerToSdp, jingleToSdp } from './to-sdp';

export interface JingleSessionOptions extends MediaEngineOptions {
  role: JingleRole;
  /** Brings one action to the other device; resolves once it is there. */
  send(action: string, children: readonly XmlElement[]): Promise<void>;
}

/** What this side does with the sound and the picture that are offered. */
export type Directions = Partial<Record<'audio' | 'video', Direction>>;

/** A connection whose descriptions and addresses travel as Jingle. */
export class JingleSession {
  readonly engine: MediaEngine;
  readonly negotiation: Negotiation;
  private readonly addresses: OwnAddresses;

  constructor(readonly options: JingleSessionOptions) {
    this.addresses = new OwnAddresses((content) => {
      // One that is lost is one way less; the others remain.
      if (!this.engine.isClosed) void options.send('transport-info', [content]).catch(() => {});
    });
    this.engine = new MediaEngine({
      ...options,
      onIceCandidate: (candidate) => {
        options.onIceCandidate?.(candidate);
        this.addresses.add(candidate);
      },
    });
    this.negotiation = new Negotiation(this.engine, options.role);
  }

  /** Offers what the engine's transceivers carry. */
  async initiate(): Promise<void> {
    const { engine } = this;
    await this.negotiation.offer(
      'session',
      () => engine.createOffer(),
      (sdp) => this.describe('session-initiate', sdp),
    );
  }

  /** What isn't named may be used both ways, now or later. */
  async answer(initiate: XmlElement, directions: Directions = {}): Promise<void> {
    await this.negotiation.takeOffer(
      () => jingleToSdp(initiate, 'offer', 'initiator'),
      (sdp) => this.describe('session-accept', sdp),
      () => {
        for (const transceiver of this.engine.pc.getTransceivers()) {
          const kind = transceiver.receiver.track.kind as keyof Directions;
          transceiver.direction = directions[kind] ?? 'sendrecv';
        }
      },
    );
  }

  async takeAnswer(accept: XmlElement): Promise<void> {
    await this.negotiation.takeAnswer('session', (offer) => jingleAnswerToSdp(accept, offer));
  }

  /** Offers another way to the other device; what travels on it stays as it is. */
  restart(): Promise<{ readonly outcome: Promise<OfferOutcome> }> {
    return this.negotiation.offer(
      'path',
      () => {
        // What only one side knows of belongs to no path: room that was asked for in vain.
        for (const one of this.engine.pc.getTransceivers()) if (one.mid === null) one.stop();
        return this.engine.draftOffer({ iceRestart: true });
      },
      (sdp) => this.tell('transport-replace', sdpToPath(sdp, { setup: 'actpass' }), sdp),
    );
  }

  /** The other device looks for another way. */
  async takeRestart(replace: XmlElement): Promise<void> {
    const answers = pathTransport(replace)?.attrs.ufrag;
    await this.negotiation.takeOffer(
      () => this.renewed(replace),
      (sdp) => this.tell('transport-accept', sdpToPath(sdp, { answers }), sdp),
    );
  }

  async takeRestartAnswer(accept: XmlElement): Promise<void> {
    const read = (offer: string) => alongOffer(this.renewed(accept), offer);
    await this.negotiation.takeAnswer('path', read, pathTransport(accept)?.attrs.answers);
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

  /** Sends an own description; addresses that are found after it follow. */
  async tell(action: string, children: readonly XmlElement[], sdp: string): Promise<void> {
    await this.options.send(action, children);
    this.addresses.haveDescribed(sdp);
  }

  /** Who began the sealed connection, as the other device's descriptions have to say it. */
  remoteSetup(): 'active' | 'passive' {
    // An own offer under way doesn't say it.
    const { currentLocalDescription, remoteDescription } = this.engine.pc;
    return establishedSetup(currentLocalDescription?.sdp ?? '', remoteDescription?.sdp ?? '');
  }

  private async describe(action: string, sdp: string): Promise<void> {
    const { contents, group } = sdpToJingle(sdp, this.options.role, true);
    await this.tell(action, group ? [group, ...contents] : contents, sdp);
  }

  private renewed(jingle: XmlElement): string {
    const { remoteDescription } = this.engine.pc;
    return withNewTransports(remoteDescription?.sdp ?? '', jingle, this.remoteSetup());
  }
}
