import { requireCalls } from '../../platform/can-call';
import { appLog } from '../../platform/log';
import { hasTurn } from './ice-servers';

/**
 * How long a description waits for addresses. Those found later travel by themselves, so a silent
 * server costs no more than this.
 */
const GATHER_MS = 300;

/** More than any device has. Each is tried from every own address, and thousands stop the window. */
const MOST_ADDRESSES = 150;

export interface MediaEngineHooks {
  /** An own address was found. */
  onIceCandidate?(candidate: RTCIceCandidate): void;
  onConnectionState?(state: RTCPeerConnectionState): void;
  onIceConnectionState?(state: RTCIceConnectionState): void;
  /** A STUN or TURN server has not answered, or refused. */
  onIceCandidateError?(error: RTCPeerConnectionIceErrorEvent): void;
  /** Always the same stream: it holds the newest track of each kind. */
  onRemoteStream?(stream: MediaStream): void;
}

export interface MediaEngineOptions extends MediaEngineHooks {
  iceServers: RTCIceServer[];
  /** Else the browser makes one. */
  certificate?: RTCCertificate;
  /** How much of the line each track gets. */
  limits?(track: MediaStreamTrack): SenderLimits;
}

/** What is left out isn't limited any more. */
export interface SenderLimits {
  priority: RTCPriorityType;
  maxBitrate?: number;
  maxFramerate?: number;
  /** 2 sends half the width and half the height. */
  scaleResolutionDownBy?: number;
  degradationPreference?: RTCDegradationPreference;
  /** Such as "video/H264"; where one of the two doesn't have it, the first that both have. */
  codec?: string;
}

/**
 * One connection from device to device. It knows nobody's signalling, and no track is its own:
 * whoever adds one also ends it.
 */
export class MediaEngine {
  readonly pc: RTCPeerConnection;
  readonly remoteStream = new MediaStream();
  /** Addresses that came before the description that they belong to, or never get one. */
  private early: RTCIceCandidateInit[] = [];
  /** How many came with and since the last description. */
  private addressCount = 0;

  constructor(private readonly options: MediaEngineOptions) {
    const { iceServers, certificate } = options;
    requireCalls();
    this.pc = new RTCPeerConnection({
      iceServers,
      bundlePolicy: 'max-bundle',
      ...(certificate && { certificates: [certificate] }),
    });
    this.pc.onicecandidate = ({ candidate }) => {
      // An empty one only says that there are no more.
      if (candidate?.candidate) options.onIceCandidate?.(candidate);
    };
    this.pc.onconnectionstatechange = () => {
      if (this.pc.connectionState === 'connected') void this.tuneSenders();
      options.onConnectionState?.(this.pc.connectionState);
    };
    this.pc.oniceconnectionstatechange = () => {
      options.onIceConnectionState?.(this.pc.iceConnectionState);
    };
    this.pc.onicecandidateerror = (error) => options.onIceCandidateError?.(error);
    this.pc.ontrack = ({ track }) => this.takeTrack(track);
  }

  get isClosed(): boolean {
    return this.pc.signalingState === 'closed';
  }

  /** Describes what the connection's transceivers are to carry. */
  async createOffer(): Promise<string> {
    await this.pc.setLocalDescription();
    return this.gatheredDescription();
  }

  /** The same, but nothing of it holds yet, and addresses are looked for once it does. */
  async draftOffer(options?: RTCOfferOptions): Promise<string> {
    const { sdp = '' } = await this.pc.createOffer(options);
    return sdp;
  }

  async createAnswer(): Promise<string> {
    await this.pc.setLocalDescription(await this.pc.createAnswer());
    return this.gatheredDescription();
  }

  async setRemoteDescription({ type, sdp = '' }: RTCSessionDescriptionInit): Promise<void> {
    this.addressCount = 0;
    const bounded = sdp.replace(/^a=candidate:[^\r\n]*\r?\n/gm, (line) =>
      this.hasRoom() ? line : '',
    );
    await this.pc.setRemoteDescription({ type, sdp: bounded });
    const waiting = this.early;
    this.early = [];
    await Promise.all(waiting.map((candidate) => this.addIceCandidate(candidate)));
    void this.tuneSenders();
  }

  /** One that can't be used is passed over: there are others. */
  async addIceCandidate(candidate: RTCIceCandidateInit): Promise<void> {
    if (!this.hasRoom()) return;
    const { usernameFragment } = candidate;
    const known = this.pc.remoteDescription?.sdp;
    if (!known || (usernameFragment && !known.includes(`ice-ufrag:${usernameFragment}`))) {
      this.early.push(candidate);
      return;
    }
    await this.pc.addIceCandidate(candidate).catch((error) => {
      if (!this.isClosed) appLog.warn('webrtc', '[webrtc] addIceCandidate', error);
    });
  }

  /** Says whether it is heard from now on: a section may be there for listening alone. */
  replaceAudio(track: MediaStreamTrack | null): Promise<boolean> {
    return this.replaceTrack('audio', track);
  }

  replaceVideo(track: MediaStreamTrack | null): Promise<boolean> {
    return this.replaceTrack('video', track);
  }

  /** null when there is nothing to read any more. */
  async readStats(): Promise<RTCStats[] | null> {
    if (this.isClosed) return null;
    const report = await this.pc.getStats().catch(() => null);
    return report && [...(report as ReadonlyMap<string, RTCStats>).values()];
  }

  close(): void {
    this.early = [];
    for (const track of this.remoteStream.getTracks()) {
      track.stop();
      this.remoteStream.removeTrack(track);
    }
    // What it still has to say is nobody's concern.
    this.pc.onicecandidate = null;
    this.pc.onicecandidateerror = null;
    this.pc.onconnectionstatechange = null;
    this.pc.oniceconnectionstatechange = null;
    this.pc.ontrack = null;
    this.pc.close();
  }

  private async replaceTrack(kind: string, track: MediaStreamTrack | null): Promise<boolean> {
    const sections = this.pc
      .getTransceivers()
      .filter(({ receiver, direction }) => receiver.track.kind === kind && direction !== 'stopped');
    const section = sections.find(({ currentDirection }) => currentDirection) ?? sections[0];
    if (!section) return false;
    await section.sender.replaceTrack(track);
    await this.tuneSenders();
    return !track || /^send/.test(section.currentDirection ?? section.direction);
  }

  private hasRoom(): boolean {
    this.addressCount += 1;
    return this.addressCount <= MOST_ADDRESSES;
  }

  private takeTrack(track: MediaStreamTrack): void {
    for (const older of this.remoteStream.getTracks()) {
      if (older.kind === track.kind && older !== track) this.remoteStream.removeTrack(older);
    }
    this.remoteStream.addTrack(track);
    this.options.onRemoteStream?.(this.remoteStream);
  }

  /** Gives each track its part of the line; after a change of tracks call it again. */
  async tuneSenders(): Promise<void> {
    const { limits } = this.options;
    if (!limits) return;
    await Promise.allSettled(
      this.pc.getSenders().map(async (sender) => {
        if (!sender.track) return;
        const { degradationPreference, priority, ...most } = limits(sender.track);
        const { maxBitrate, maxFramerate, scaleResolutionDownBy } = most;
        const parameters = sender.getParameters();
        const codec = parameters.codecs.find(({ mimeType }) => mimeType === most.codec);
        const encoding = { maxBitrate, maxFramerate, scaleResolutionDownBy, priority, codec };
        for (const each of parameters.encodings) {
          Object.assign(each, encoding, { networkPriority: priority });
        }
        Object.assign(parameters, { degradationPreference });
        await sender.setParameters(parameters);
      }),
    );
  }

  private async gatheredDescription(): Promise<string> {
    const { pc } = this;
    // The other kinds are there before it. Some servers never answer, and then the list isn't complete.
    const last = hasTurn(this.options.iceServers) ? 'typ relay' : 'typ srflx';
    await new Promise<void>((resolve) => {
      const check = () => {
        const hasAll = pc.iceGatheringState === 'complete';
        if (hasAll || pc.localDescription?.sdp.includes(last)) end();
      };
      const end = () => {
        clearTimeout(timer);
        pc.removeEventListener('icecandidate', check);
        pc.removeEventListener('icegatheringstatechange', check);
        resolve();
      };
      const timer = setTimeout(end, GATHER_MS);
      pc.addEventListener('icecandidate', check);
      pc.addEventListener('icegatheringstatechange', check);
      check();
    });
    return pc.localDescription?.sdp ?? '';
  }
}
