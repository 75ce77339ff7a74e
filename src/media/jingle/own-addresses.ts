import type { XmlElement } from '../../chats/stanza';
import { candidatesToJingle } from './candidates';
import { type IceCredentials, sdpIceCredentials } from './credentials';

/** Each message is sealed by itself, so what is found at about the same time travels together. */
const TOGETHER_MS = 30;

/** Tells the other device of addresses that a description came too early for. */
export class OwnAddresses {
  private found: RTCIceCandidate[] = [];
  /** Of the newest description that the other device has: to others it can't relate an address. */
  private known: IceCredentials | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly send: (content: XmlElement) => void) {}

  add(candidate: RTCIceCandidate): void {
    this.found.push(candidate);
    this.timer ??= setTimeout(() => this.sendKnown(), TOGETHER_MS);
  }

  /** The other device has this description now, and the addresses in it. */
  haveDescribed(sdp: string): void {
    this.known = sdpIceCredentials(sdp);
    this.found = this.found.filter(({ candidate }) => {
      const [address = ''] = candidate.split(' typ ');
      return !sdp.includes(address);
    });
    this.sendKnown();
  }

  private sendKnown(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { known, found } = this;
    const isKnown = ({ usernameFragment }: RTCIceCandidate) => usernameFragment === known?.ufrag;
    const [first, ...others] = found.filter(isKnown);
    if (!known || !first) return;
    this.found = found.filter((candidate) => !isKnown(candidate));
    const lines = [first, ...others].map(({ candidate }) => candidate);
    const content = candidatesToJingle(first.sdpMid ?? '0', lines, known);
    if (content) this.send(content);
  }
}
