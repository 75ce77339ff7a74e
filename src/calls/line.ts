import type { XmlElement } from '../chats/stanza';
import type { JingleRole } from '../media/jingle/directions';
import { JingleSession } from '../media/jingle/session';
import { callMediaConstraints } from '../media/own/capture';
import { explainMicrophone } from '../media/own/explain-microphone';
import { watchMicrophone } from '../media/own/microphone-watch';
import { silence } from '../media/own/one-sound';
import { askPhonePermissions } from '../media/own/phone';
import { breakRecordings, openDevices } from '../media/own/recording';
import { OwnSound } from '../media/own/sound';
import { OwnVideo } from '../media/own/video';
import { reportConnection, reportServers } from '../media/peer/connection-report';
import type { MediaEngine, SenderLimits } from '../media/peer/engine';
import { reportHeartbeat } from '../media/peer/heartbeat';
import { composeIceServers, type IceServer } from '../media/peer/ice-servers';
import { createRecovery, type LostState } from '../media/peer/recovery';
import { logCallStep } from '../media/peer/report';
import { createTimers } from '../media/peer/timers';
import { Failure } from '../platform/failure';
import { startCallAudio, stopCallAudio } from './audio/call-audio';
import { makeCertificate, type PledgedCertificate } from './certificate';

/** From the answer to the first sound. */
const CONNECT_LIMIT_MS = 45_000;
/** A path that has failed at first may still be found. */
const GRACE_MS = 8_000;

export interface CallLineOptions {
  role: JingleRole;
  /** Ends microphone, connection and timers. */
  life: AbortSignal;
  send(action: string, children: readonly XmlElement[]): Promise<void>;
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
  stream: MediaStream;
  iceServers: IceServer[];
}

/** The sound of one call: the own microphone, and the connection that carries both voices. */
export class CallLine {
  private stream: MediaStream | undefined;
  private prepared: Promise<Prepared> | undefined;
  private session: JingleSession | undefined;
  readonly video: OwnVideo;
  private readonly sound: OwnSound;
  private isMicOn = true;
  private wasConnected = false;
  private readonly timers;
  private readonly recovery;

  constructor(private readonly options: CallLineOptions) {
    this.timers = createTimers(options.life);
    options.life.addEventListener('abort', () => this.session?.engine.close());
    this.sound = new OwnSound({
      life: options.life,
      send: async (track) => this.engine?.replaceAudio(track),
    });
    this.video = new OwnVideo({
      life: options.life,
      send: async (track) => this.session?.showVideo(track),
      sendComputerSound: (track) => this.sound.setComputer(track),
      onChange: () => options.onOwnVideo(this.video),
    });
    this.recovery = createRecovery({
      role: options.role,
      life: options.life,
      restart: async () => this.session?.restart(),
      onGivenUp: () => this.lose('Связь не восстановилась за 30 с'),
    });
  }

  get engine(): MediaEngine | undefined {
    return this.session?.engine;
  }

  /** Holds also for a microphone that opens later. */
  setMicOn(isOn: boolean): void {
    this.isMicOn = isOn;
    for (const track of this.stream?.getAudioTracks() ?? []) track.enabled = isOn;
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

  async initiate(): Promise<void> {
    await this.open(await this.prepare()).initiate();
  }

  async answer(offer: XmlElement): Promise<void> {
    await this.open(await this.prepare()).answer(offer);
  }

  /** What changes while the session goes on. */
  async take(action: string, jingle: XmlElement): Promise<void> {
    const { session } = this;
    switch (action) {
      case 'session-accept':
        logCallStep('ok', 'собеседник прислал ответ медиа (session-accept)');
        return session?.takeAnswer(jingle);
      case 'transport-info':
        return session?.takeCandidates(jingle);
      case 'content-add':
        logCallStep('ok', 'собеседник включил видео (content-add) – принимаем');
        return session?.takeContentAdd(jingle);
      case 'content-accept':
      case 'content-reject':
        return session?.takeContentAnswer(jingle);
      case 'content-modify': {
        const isShown = session?.takeModification(jingle);
        if (isShown === undefined) return;
        logCallStep('info', isShown ? 'собеседник включил видео' : 'собеседник выключил видео');
        return this.options.onRemoteVideo(isShown);
      }
      case 'transport-replace':
        logCallStep('info', 'собеседник перезапускает ICE – отвечаем новыми реквизитами');
        return session?.takeRestart(jingle);
      case 'transport-accept':
        logCallStep('ok', 'собеседник ответил новыми реквизитами ICE – проверяем пути');
        return session?.takeRestartAnswer(jingle);
    }
  }

  private async openMedia(): Promise<Prepared> {
    const { life, onMicrophone, onLocalStream } = this.options;
    const opening = openMicrophone(life);
    opening.then(
      () => onMicrophone(true),
      () => {},
    );
    const [stream, iceServers, certificate] = await Promise.all([
      opening,
      composeIceServers(),
      makeCertificate(),
    ]);
    life.throwIfAborted();
    this.stream = stream;
    const [microphone] = stream.getAudioTracks();
    if (microphone) void this.sound.setMicrophone(microphone);
    this.setMicOn(this.isMicOn);
    reportServers(iceServers);
    const tracks = stream.getTracks().map(({ kind, label }) => `${kind}:${label || 'без имени'}`);
    logCallStep('ok', 'своё аудио/видео получено:', tracks);
    onLocalStream(stream);
    void startCallAudio('call');
    life.addEventListener('abort', () => void stopCallAudio('call'));
    watchMicrophone({
      stream,
      life,
      onReopening: (reason) => logCallStep('info', `микрофон: открываем заново (${reason})`),
      onLost: () => {
        logCallStep('warn', 'микрофон заменить не вышло');
        onMicrophone(false);
      },
      onReopened: (track) => {
        logCallStep('ok', 'микрофон заменён');
        onMicrophone(true);
        void this.sound.setMicrophone(track);
        onLocalStream(stream);
      },
    });
    return { stream, iceServers, ...certificate };
  }

  private open({ stream, iceServers, certificate }: Prepared): JingleSession {
    const { life, role, send, onRemoteStream, onIceState } = this.options;
    life.throwIfAborted();
    const report = reportConnection();
    const session = new JingleSession({
      ...report,
      iceServers,
      certificate,
      role,
      send,
      limits: (track) => limitsOf(track, this.video.isScreenOn && track === this.video.track),
      onRemoteStream,
      onIceConnectionState: (state) => {
        report.onIceConnectionState(state);
        onIceState(state);
      },
      onConnectionState: (state) => {
        report.onConnectionState(state);
        if (state === 'connected') this.connected();
        if (state === 'failed' || state === 'disconnected') this.interrupted(state);
      },
    });
    this.session = session;
    const { pc } = session.engine;
    for (const track of stream.getTracks()) pc.addTrack(track, stream);
    // Room for pictures from the start: nothing has to be agreed when somebody shows one.
    if (role === 'initiator') pc.addTransceiver('video');
    return session;
  }

  private connected(): void {
    this.timers.stop('limit');
    this.timers.stop('grace');
    if (this.wasConnected) {
      this.recovery.end();
    } else {
      logCallStep('ok', 'разговор соединён');
      if (this.engine) reportHeartbeat(this.engine, this.options.life);
    }
    this.wasConnected = true;
    this.options.onConnected();
  }

  private interrupted(state: LostState): void {
    if (this.wasConnected) {
      this.recovery.begin(state);
      this.options.onInterrupted();
      return;
    }
    this.timers.start('grace', GRACE_MS, () => {
      if (this.engine?.pc.connectionState === 'failed') this.lose(`Связь потеряна (${state})`);
    });
  }

  private lose(error: string): void {
    logCallStep('error', `${error} – звонок завершён`);
    this.options.onLost(error);
  }
}

async function openMicrophone(life: AbortSignal): Promise<MediaStream> {
  // Neither is what people say on the telephone meant for a message, nor a message for the telephone.
  silence();
  breakRecordings();
  await askPhonePermissions(false);
  try {
    return await openDevices(await callMediaConstraints(false), life);
  } catch (error) {
    life.throwIfAborted();
    throw new Failure('explained', explainMicrophone(error));
  }
}

/** On a bad line pictures give way before voices, and a shown screen stays sharp. */
function limitsOf({ kind }: MediaStreamTrack, isScreen: boolean): SenderLimits {
  if (kind === 'audio') return { priority: 'high' };
  return isScreen
    ? { priority: 'low', maxBitrate: 2_500_000, degradationPreference: 'maintain-resolution' }
    : { priority: 'low', maxBitrate: 1_000_000, degradationPreference: 'balanced' };
}
