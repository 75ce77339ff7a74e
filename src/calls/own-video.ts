import { callMediaConstraints, defaultCameraFacing } from '../media/capture';
import { cameraErrorText } from '../media/explain-camera';
import { openDevices } from '../media/recording';
import { Failure } from '../platform/failure';

export type Facing = 'user' | 'environment';

interface OwnVideoOptions {
  /** Ends every capture. */
  life: AbortSignal;
  /** Sends this track, or nothing. */
  send(track: MediaStreamTrack | null): Promise<void>;
  onChange(): void;
}

/** What one side of a call shows: its camera, or its screen in the camera's place. */
export class OwnVideo {
  private camera: MediaStreamTrack | null = null;
  private screen: MediaStreamTrack | null = null;
  private isOpening = false;
  facing: Facing = 'user';

  constructor(private readonly options: OwnVideoOptions) {
    options.life.addEventListener('abort', () => {
      this.camera?.stop();
      this.screen?.stop();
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

  async setCamera(isOn: boolean): Promise<void> {
    if (isOn === this.isCameraOn || this.isOpening) return;
    await this.replaceCamera(isOn ? () => callMediaConstraints(true) : null);
  }

  /** To the other camera of a phone. */
  async switchCamera(): Promise<void> {
    if (!this.camera || this.isOpening) return;
    const facing = this.facing === 'user' ? 'environment' : 'user';
    // Phones open one camera at a time.
    this.camera.stop();
    const size = { width: { ideal: 1280 }, height: { ideal: 720 } };
    await this.replaceCamera(async () => ({ video: { ...size, facingMode: { ideal: facing } } }));
  }

  /** The capture ends with the call, or when the system's own button stops it. */
  async showScreen(track: MediaStreamTrack): Promise<void> {
    const before = this.screen;
    this.screen = track;
    track.addEventListener('ended', () => {
      if (this.screen === track) void this.stopScreen();
    });
    before?.stop();
    await this.follow();
  }

  async stopScreen(): Promise<void> {
    this.screen?.stop();
    this.screen = null;
    await this.follow();
  }

  private async replaceCamera(wish: (() => Promise<MediaStreamConstraints>) | null): Promise<void> {
    const before = this.camera;
    this.isOpening = true;
    try {
      this.camera = wish && (await this.open(await wish()));
    } catch (error) {
      if (before?.readyState === 'ended') this.camera = null;
      throw new Failure('camera_not_opened', cameraErrorText(error, before !== null));
    } finally {
      this.isOpening = false;
      if (this.camera !== before) before?.stop();
      await this.follow();
    }
  }

  private async open({ video }: MediaStreamConstraints): Promise<MediaStreamTrack | null> {
    const stream = await openDevices({ video }, this.options.life);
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
    this.options.onChange();
    await this.options.send(this.track);
  }
}
