import { errorText, Failure } from '../../platform/failure';
import { createPlatform, type ScreenOptions } from '../../platform/services';
import type { LogStep } from '../peer/report';
import { callMediaConstraints, defaultCameraFacing } from './capture';
import { cameraErrorText } from './explain-camera';
import { askPhonePermissions, notePhoneCamera } from './phone';
import { openDevices } from './recording';

export type Facing = 'user' | 'environment';

export interface OwnVideoOptions {
  /** Ends every capture. */
  life: AbortSignal;
  log: LogStep;
  /** Sends this track, or nothing. */
  send(track: MediaStreamTrack | null): Promise<unknown>;
  /** How large the camera's picture is to be; else as large as between two. */
  cameraSize?(): MediaTrackConstraints;
  /** Lets the other side hear what the computer plays beside the voice; null ends that. */
  sendComputerSound(track: MediaStreamTrack | null): Promise<void>;
  onChange(): void;
}

/** What one side of a call shows: its camera, or its screen in the camera's place. */
export class OwnVideo {
  private camera: MediaStreamTrack | null = null;
  private screen: MediaStreamTrack | null = null;
  private isOpening = false;
  private isCameraWanted = false;
  private isHeld = false;
  facing: Facing = 'user';

  constructor(private readonly options: OwnVideoOptions) {
    options.life.addEventListener('abort', () => {
      this.camera?.stop();
      this.screen?.stop();
      // Without one of its own it would speak for the camera of another call.
      if (this.camera) notePhoneCamera(false);
    });
  }

  get isCameraOn(): boolean {
    return this.camera !== null;
  }

  get isScreenOn(): boolean {
    return this.screen !== null;
  }

  /** What the other side sees. */
  get track(): MediaStreamTrack | null {
    return this.screen ?? this.camera;
  }

  /** While it is held, that counts later. */
  async setCamera(isOn: boolean): Promise<void> {
    this.isCameraWanted = isOn;
    await this.followWish();
  }

  /** Keeps the camera off, whatever the user wants here meanwhile. */
  async holdCamera(isHeld: boolean): Promise<void> {
    this.isHeld = isHeld;
    await this.followWish();
  }

  /** The camera's picture is to have another size now. */
  async fitCamera(): Promise<void> {
    const { camera, options } = this;
    await camera
      ?.applyConstraints({ ...camera.getConstraints(), ...options.cameraSize?.() })
      .catch((error) => options.log('warn', 'камера не сменила размер', errorText(error)));
  }

  /** To the other camera of a phone. */
  async switchCamera(): Promise<void> {
    if (!this.camera || this.isOpening) return;
    if (this.screen) throw new Failure('camera_not_opened', 'Сейчас идёт показ экрана');
    const facing = this.facing === 'user' ? 'environment' : 'user';
    // Phones open one camera at a time.
    this.camera.stop();
    const size = { width: { ideal: 1280 }, height: { ideal: 720 } };
    await this.replaceCamera(async () => ({ video: { ...size, facingMode: { ideal: facing } } }));
  }

  /**
   * Shows a screen in the camera's place until the call ends, or the system's own button stops it.
   * Says whether it did; what was shown before stays otherwise.
   */
  async startScreenShare(options: ScreenOptions): Promise<boolean> {
    const { life, sendComputerSound } = this.options;
    const captured = await createPlatform().media.screen(options);
    if (!captured.ok) {
      this.options.log('warn', 'экран не показан', captured.message);
      return false;
    }
    const { stream, stop } = captured.value;
    const [track] = stream.getVideoTracks();
    if (!track || life.aborted) {
      stop();
      return false;
    }
    const before = this.screen;
    this.screen = track;
    track.addEventListener('ended', () => {
      if (this.screen !== track) return;
      this.options.log('info', 'показ экрана остановлен в системе');
      void this.dropScreen();
    });
    before?.stop();
    this.options.log('info', 'показ экрана – content-modify');
    try {
      await Promise.all([this.follow(), sendComputerSound(stream.getAudioTracks()[0] ?? null)]);
    } catch (error) {
      this.options.log('warn', 'экран не показан', errorText(error));
      if (this.screen === track) await this.dropScreen();
    }
    return this.screen === track;
  }

  async stopScreenShare(): Promise<void> {
    if (!this.screen) return;
    this.screen.stop();
    this.screen = null;
    this.options.log('info', 'показ экрана остановлен – content-modify');
    await Promise.all([this.follow(), this.options.sendComputerSound(null)]);
  }

  /** Where nobody waits to be told that the other side has not heard of it. */
  private async dropScreen(): Promise<void> {
    await this.stopScreenShare().catch((error) => {
      this.options.log('warn', 'content-modify не принят', errorText(error));
    });
  }

  private get mayBeSeen(): boolean {
    return this.isCameraWanted && !this.isHeld;
  }

  private async followWish(): Promise<void> {
    // One that opens takes the newest wish by itself.
    if (this.mayBeSeen === this.isCameraOn || this.isOpening) return;
    await this.replaceCamera(this.mayBeSeen ? () => callMediaConstraints(true) : null);
  }

  private async replaceCamera(wish: (() => Promise<MediaStreamConstraints>) | null): Promise<void> {
    const before = this.camera;
    this.isOpening = true;
    try {
      const opened = wish && (await this.open(await wish()));
      if (!this.mayBeSeen) opened?.stop();
      this.camera = this.mayBeSeen ? opened : null;
    } catch (error) {
      // Whoever has hung up while the browser asked waits for no camera.
      if (this.options.life.aborted) return;
      if (before?.readyState === 'ended') this.camera = null;
      this.isCameraWanted = this.isCameraOn;
      throw new Failure('camera_not_opened', cameraErrorText(error, before !== null));
    } finally {
      this.isOpening = false;
      if (this.camera !== before) before?.stop();
      await this.follow();
    }
  }

  private async open({ video }: MediaStreamConstraints): Promise<MediaStreamTrack | null> {
    const { life, cameraSize } = this.options;
    await askPhonePermissions(true);
    const wanted = typeof video === 'object' ? { ...video, ...cameraSize?.() } : video;
    const stream = await openDevices({ video: wanted }, life);
    const [track = null] = stream.getVideoTracks();
    const { facingMode } = track?.getSettings() ?? {};
    const isKnown = facingMode === 'user' || facingMode === 'environment';
    this.facing = isKnown ? facingMode : defaultCameraFacing();
    track?.addEventListener('ended', () => {
      if (this.camera === track) void this.setCamera(false);
    });
    return track;
  }

  private async follow(): Promise<void> {
    if (this.options.life.aborted) return;
    notePhoneCamera(this.isCameraOn);
    this.options.onChange();
    await this.options.send(this.track);
  }
}
