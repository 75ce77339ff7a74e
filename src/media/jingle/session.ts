import type { XmlElement } from '../../chats/stanza';
import { MediaEngine, type MediaEngineOptions } from '../engine';
import { candidateToJingle, jingleCandidateLine } from './candidates';
import { iceTransport, sdpIceCredentials } from './credentials';
import type { JingleRole } from './directions';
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
  /** Own addresses, until the other device knows of the session. */
  private waiting: RTCIceCandidate[] | null = [];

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
    const offer = await this.engine.createOffer();
    await this.describe('session-initiate', offer);
  }

  async answer(initiate: XmlElement): Promise<void> {
    const offer = jingleToSdp(initiate, 'offer', 'initiator');
    await this.engine.setRemoteDescription({ type: 'offer', sdp: offer });
    const answer = await this.engine.createAnswer();
    await this.describe('session-accept', answer);
  }

  /** A repeated answer changes nothing. */
  async takeAnswer(accept: XmlElement): Promise<void> {
    const { pc } = this.engine;
    if (pc.signalingState !== 'have-local-offer') return;
    const sdp = jingleAnswerToSdp(accept, pc.localDescription?.sdp ?? '');
    await this.engine.setRemoteDescription({ type: 'answer', sdp });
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
    await this.options.send(action, group ? [group, ...contents] : contents);
    const waiting = this.waiting ?? [];
    this.waiting = null;
    for (const candidate of waiting) {
      const [address = ''] = candidate.candidate.split(' typ ');
      if (!sdp.includes(address)) this.sendCandidate(candidate);
    }
  }

  private sendCandidate({ candidate, sdpMid }: RTCIceCandidate): void {
    const credentials = sdpIceCredentials(this.engine.pc.localDescription?.sdp ?? '');
    const content = candidateToJingle(sdpMid ?? '0', candidate, credentials);
    // One that is lost is one way less; the others remain.
    if (content) void this.options.send('transport-info', [content]).catch(() => {});
  }
}
