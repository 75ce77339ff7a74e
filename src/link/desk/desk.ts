import { isRecord } from '../../common/record';
import { MediaEngine, type MediaEngineOptions } from '../../media/peer/engine';
import type { IceServer } from '../../media/peer/ice-servers';
import type { Recovery } from '../../media/peer/peer';
import { parseJson } from '../../platform/stored-text';
import { createFloodGuard } from './flood';
import { type DeskMessage, parseDeskMessage } from './messages';

const LABEL = 'desk';

export interface DeskOptions {
  iceServers: IceServer[];
  /** Of the two devices one makes the channel, and its offer stands when both look for a new path. */
  isOfferer: boolean;
  /** This side can show its screen. */
  hasScreen: boolean;
  limits: MediaEngineOptions['limits'];
  life: AbortSignal;
  /** Brings a description or an address to the other device; resolves once it has left. */
  tell(action: DeskAction, body: string): Promise<void>;
  recovery: Recovery;
  onOpen(): void;
  /** By the other side: a broken path alone doesn't close it. */
  onClosed(): void;
  onFlood(): void;
  onMessage(message: DeskMessage): void;
  onRemoteStream(stream: MediaStream): void;
}

export type DeskAction = 'offer' | 'answer' | 'ice';

/** The connection between the two devices: voices, and a channel for everything else. */
export class Desk {
  readonly engine: MediaEngine;
  private channel: RTCDataChannel | undefined;
  /** What has been found since the last description was made. */
  private found: RTCIceCandidate[] = [];
  private described: string | null = null;
  private steps = Promise.resolve();

  constructor(private readonly options: DeskOptions) {
    const { life, iceServers, isOfferer, hasScreen, limits, recovery, onRemoteStream } = options;
    life.throwIfAborted();
    this.engine = new MediaEngine({
      iceServers,
      limits,
      onRemoteStream,
      onConnectionState: recovery,
      onIceCandidate: (candidate) => {
        this.found.push(candidate);
        this.tellFound();
      },
    });
    life.addEventListener('abort', () => this.engine.close());
    const { pc } = this.engine;
    pc.ondatachannel = ({ channel }) => {
      if (!isOfferer && !this.channel && channel.label === LABEL) this.use(channel);
      else channel.close();
    };
    if (!isOfferer) return;
    pc.addTransceiver('audio');
    // There is room for the picture from the start, so that nobody has to agree when it comes.
    if (hasScreen) pc.addTransceiver('video', { direction: 'sendonly' });
    this.use(pc.createDataChannel(LABEL));
  }

  /** Offers the connection, or a new path for the one there is. */
  async offer(): Promise<void> {
    const sdp = await this.inOrder(async () => {
      if (this.engine.pc.remoteDescription) this.engine.pc.restartIce();
      this.described = null;
      return this.engine.createOffer();
    });
    await this.describe('offer', sdp);
  }

  /** What the other device says; what can't be used is passed over. */
  async take(action: DeskAction, body: string): Promise<void> {
    if (action === 'ice') {
      const candidate = parseJson(body);
      if (isRecord(candidate)) await this.engine.addIceCandidate(candidate);
      return;
    }
    const answer = await this.inOrder(() =>
      action === 'offer' ? this.takeOffer(body) : this.takeAnswer(body),
    );
    if (answer) await this.describe('answer', answer);
  }

  /** false when it can't leave: the channel isn't open. */
  send(message: DeskMessage): boolean {
    if (this.channel?.readyState !== 'open') return false;
    this.channel.send(JSON.stringify(message));
    return true;
  }

  /** Resolves when no more than this waits to leave, or with false when the channel is closed. */
  async drain(mostBytes: number): Promise<boolean> {
    const { channel } = this;
    const { life } = this.options;
    while (channel?.readyState === 'open' && channel.bufferedAmount > mostBytes) {
      channel.bufferedAmountLowThreshold = mostBytes;
      const turn = new AbortController();
      const once = { once: true, signal: turn.signal };
      await new Promise((resolve) => {
        channel.addEventListener('bufferedamountlow', resolve, once);
        channel.addEventListener('close', resolve, once);
        life.addEventListener('abort', resolve, once);
      });
      turn.abort();
    }
    return channel?.readyState === 'open' && !life.aborted;
  }

  private async takeOffer(sdp: string): Promise<string | undefined> {
    const { engine, options } = this;
    if (options.isOfferer && engine.pc.signalingState !== 'stable') return undefined;
    options.recovery('connecting');
    this.described = null;
    await engine.setRemoteDescription({ type: 'offer', sdp });
    for (const section of engine.pc.getTransceivers()) {
      if (section.receiver.track.kind === 'audio') section.direction = 'sendrecv';
    }
    return engine.createAnswer();
  }

  private async takeAnswer(sdp: string): Promise<undefined> {
    const { engine, options } = this;
    if (engine.pc.signalingState !== 'have-local-offer') return;
    options.recovery('connecting');
    await engine.setRemoteDescription({ type: 'answer', sdp });
  }

  private async describe(action: 'offer' | 'answer', sdp: string): Promise<void> {
    await this.options.tell(action, sdp);
    this.described = sdp;
    this.tellFound();
  }

  /** Most of them are in the description already. */
  private tellFound(): void {
    const { described } = this;
    if (described === null) return;
    for (const candidate of this.found.splice(0)) {
      if (described.includes(candidate.candidate)) continue;
      // One that is lost is one way less; the others remain.
      this.options.tell('ice', JSON.stringify(candidate)).catch(() => {});
    }
  }

  private use(channel: RTCDataChannel): void {
    this.channel = channel;
    channel.onopen = () => this.options.onOpen();
    channel.onclose = () => {
      if (!this.options.life.aborted) this.options.onClosed();
    };
    const mayCome = createFloodGuard();
    channel.onmessage = ({ data }) => {
      if (this.options.life.aborted) return;
      const message = parseDeskMessage(data);
      if (!mayCome(message?.t)) this.options.onFlood();
      else if (message) this.options.onMessage(message);
    };
  }

  /** Descriptions are made and taken one after the other. */
  private inOrder<Result>(step: () => Promise<Result>): Promise<Result> {
    const done = this.steps.then(() => {
      this.options.life.throwIfAborted();
      return step();
    });
    this.steps = done.then(
      () => {},
      () => {},
    );
    return done;
  }
}
