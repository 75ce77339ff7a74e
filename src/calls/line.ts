import type { XmlElement } from '../chats/stanza';
import type { JingleRole } from '../media/jingle/directions';
import { OwnSide } from '../media/own/side';
import type { OwnVideo } from '../media/own/video';
import { reportServers } from '../media/peer/connection-report';
import type { SenderLimits } from '../media/peer/engine';
import { composeIceServers, type IceServer } from '../media/peer/ice-servers';
import { Peer } from '../media/peer/peer';
import type { LogStep } from '../media/peer/report';
import { isSilent } from '../media/peer/silence';
import { createTimers } from '../media/peer/timers';
import { startCallAudio, stopCallAudio } from './audio/call-audio';
import { makeCertificate, type PledgedCertificate } from './certificate';
import { createRecovery } from './recovery';

/** From the answer to the first sound. */
const CONNECT_LIMIT_MS = 45_000;

export interface CallLineOptions {
  sid: string;
  role: JingleRole;
  /** Ends microphone, connection and timers. */
  life: AbortSignal;
  log: LogStep;
  /** It has opened, or is gone and nothing stands in for it. */
  onMicrophone(isOpen: boolean): void;
  onLocalStream(stream: MediaStream): void;
  onRemoteStream(stream: MediaStream): void;
  onIceState(state: RTCIceConnectionState): void;
  onConnected(): void;
  /** The path has gone; it may come back. */
  onInterrupted(): void;
  onOwnVideo(video: OwnVideo): void;
  onRemoteVideo(isShown: boolean): void;
  /** Nobody waits for the path any longer. */
  onLost(error: string): void;
}

interface Prepared extends PledgedCertificate {
  iceServers: IceServer[];
}

/** Joins the own side of a call with the other one. */
export class CallLine {
  readonly own: OwnSide;
  peer: Peer | undefined;
  private prepared: Promise<Prepared> | undefined;
  private readonly timers;

  constructor(private readonly options: CallLineOptions) {
    const { life, log, onMicrophone, onLocalStream, onOwnVideo } = options;
    this.timers = createTimers(life);
    this.own = new OwnSide({
      life,
      log,
      sendSound: async (track) => this.peer?.sendSound(track),
      sendVideo: async (track) => this.peer?.sendVideo(track),
      onMicrophone,
      onStream: onLocalStream,
      onVideo: onOwnVideo,
    });
  }

  /** Asks the user for the microphone and the server for relays at once; later calls join in. */
  prepare(): Promise<Prepared> {
    this.prepared ??= this.openMedia();
    return this.prepared;
  }

  /** From here on it has to connect within a limit. */
  expect(): void {
    this.timers.start('limit', CONNECT_LIMIT_MS, () => this.lose('Связь не установилась'));
  }

  async initiate(device: string): Promise<void> {
    await this.open(device, await this.prepare()).initiate();
  }

  async answer(device: string, offer: XmlElement): Promise<void> {
    await this.open(device, await this.prepare()).answer(offer);
  }

  private async openMedia(): Promise<Prepared> {
    const { life, log } = this.options;
    const [iceServers, certificate] = await Promise.all([
      composeIceServers(),
      makeCertificate(),
      this.own.openMicrophone(),
    ]);
    life.throwIfAborted();
    reportServers(iceServers, log);
    void startCallAudio('call');
    life.addEventListener('abort', () => void stopCallAudio('call'));
    return { iceServers, ...certificate };
  }

  private open(device: string, { iceServers, certificate }: Prepared): Peer {
    const { sid, role, life, log, onConnected } = this.options;
    const { onRemoteStream, onRemoteVideo, onIceState, onInterrupted } = this.options;
    const { own } = this;
    this.peer = new Peer({
      to: device,
      sid,
      role,
      life,
      log,
      iceServers,
      certificate,
      // Room for pictures from the start: nothing has to be agreed when somebody shows one.
      media: { audio: own.soundTrack, video: null },
      limits: (track) => limitsOf(track, own.video.isScreenOn && track === own.video.track),
      recovery: createRecovery({
        role,
        life,
        log,
        isSilent: () => this.peer !== undefined && isSilent(this.peer.engine),
        restart: async () => void (await this.peer?.restart()),
        onConnected: () => {
          this.timers.stop('limit');
          onConnected();
        },
        onInterrupted,
        onLost: (error) => this.lose(error),
      }),
      onRemoteStream,
      onRemoteVideo,
      onIceState,
    });
    return this.peer;
  }

  private lose(error: string): void {
    this.options.log('error', `${error} – звонок завершён`);
    this.options.onLost(error);
  }
}

/** On a bad line pictures give way before voices, and a shown screen stays sharp. */
function limitsOf({ kind }: MediaStreamTrack, isScreen: boolean): SenderLimits {
  if (kind === 'audio') return { priority: 'high' };
  return isScreen
    ? { priority: 'low', maxBitrate: 2_500_000, degradationPreference: 'maintain-resolution' }
    : { priority: 'low', maxBitrate: 1_000_000, degradationPreference: 'balanced' };
}
