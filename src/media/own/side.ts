import { Failure } from '../../platform/failure';
import type { LogStep } from '../peer/report';
import { callMediaConstraints } from './capture';
import { explainMicrophone } from './explain-microphone';
import { watchMicrophone } from './microphone-watch';
import { silence } from './one-sound';
import { askPhonePermissions } from './phone';
import { breakRecordings, isRecording, onRecording, openDevices } from './recording';
import { OwnSound } from './sound';
import { OwnVideo, type OwnVideoOptions } from './video';

interface OwnSideOptions extends Pick<OwnVideoOptions, 'cameraSize'> {
  /** Closes microphone, camera and screen. */
  life: AbortSignal;
  log: LogStep;
  /** Lets everybody hear this from now on. */
  sendSound(track: MediaStreamTrack): Promise<unknown>;
  /** Shows everybody this from now on, or nothing. */
  sendVideo(track: MediaStreamTrack | null): Promise<unknown>;
  /** It has opened, or is gone and nothing stands in for it. */
  onMicrophone(isOpen: boolean): void;
  onStream(stream: MediaStream): void;
  onVideo(video: OwnVideo): void;
}

/** What the user is heard and seen with, however many listen: each device is opened once. */
export class OwnSide {
  readonly video: OwnVideo;
  private readonly sound: OwnSound;
  private opening: Promise<void> | undefined;
  private stream: MediaStream | undefined;
  /** Closes the microphone in use, and what stands in for it. */
  private closeMicrophone = () => {};
  private isMicOn = true;

  constructor(private readonly options: OwnSideOptions) {
    const { life, log, sendSound, sendVideo, onVideo, cameraSize } = options;
    this.sound = new OwnSound({ life, send: sendSound });
    this.video = new OwnVideo({
      life,
      log,
      cameraSize,
      send: sendVideo,
      sendComputerSound: (track) => this.sound.setComputer(track),
      onChange: () => onVideo(this.video),
    });
    onRecording(() => this.setMicOn(this.isMicOn), life);
  }

  /** What somebody who comes later is to hear: the microphone, and a film that is being shown. */
  get soundTrack(): MediaStreamTrack | null {
    return this.sound.track;
  }

  /**
   * Asks the user for it when he has to be asked; later calls join in. Once that has failed, or the
   * microphone is gone, the next call tries anew.
   */
  openMicrophone(): Promise<void> {
    this.opening ??= this.open().catch((error) => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }

  /** Holds also for a microphone that opens later. Nobody hears a message that the user speaks. */
  setMicOn(isOn: boolean): void {
    this.isMicOn = isOn;
    const isHeard = isOn && !isRecording();
    for (const track of this.stream?.getAudioTracks() ?? []) track.enabled = isHeard;
  }

  private async open(): Promise<void> {
    const { log, onMicrophone, onStream } = this.options;
    const end = new AbortController();
    const life = AbortSignal.any([this.options.life, end.signal]);
    const stream = await captureMicrophone(life);
    this.closeMicrophone();
    this.closeMicrophone = () => end.abort();
    this.stream = stream;
    this.setMicOn(this.isMicOn);
    const labels = stream.getTracks().map(({ kind, label }) => `${kind}:${label || 'без имени'}`);
    log('ok', 'своё аудио/видео получено:', labels);
    const [microphone] = stream.getAudioTracks();
    if (microphone) void this.sound.setMicrophone(microphone);
    onMicrophone(true);
    onStream(stream);
    watchMicrophone({
      stream,
      life,
      onReopening: (reason) => log('info', `микрофон: открываем заново (${reason})`),
      onLost: () => {
        log('warn', 'микрофон заменить не вышло');
        this.opening = undefined;
        onMicrophone(false);
      },
      onReopened: (track) => {
        log('ok', 'микрофон заменён');
        this.opening ??= Promise.resolve();
        onMicrophone(true);
        void this.sound.setMicrophone(track);
        onStream(stream);
      },
    });
  }
}

async function captureMicrophone(life: AbortSignal): Promise<MediaStream> {
  // Neither is what people say on the telephone meant for a message, nor a message for the telephone.
  silence();
  breakRecordings();
  await askPhonePermissions(false);
  try {
    return await openDevices(await callMediaConstraints(false), life);
  } catch (error) {
    life.throwIfAborted();
    throw new Failure('microphone_not_opened', explainMicrophone(error));
  }
}
