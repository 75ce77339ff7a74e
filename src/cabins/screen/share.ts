import { useCabin } from '../../calls/group/cabin-state';
import { sendRoomPresence } from '../../calls/group/presence';
import type { ScreenShareChoice } from '../../calls/ui/screen/screen-mode';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import type { SenderLimits } from '../../media/peer/engine';
import { currentCall } from '../../platform/current-call';
import { appLog } from '../../platform/log';
import type { CaptureHandle } from '../../platform/services';
import type { OneWaySession, OneWayTerms } from '../one-way/session';
import { screenShareQuality } from './quality';

const NOT_SHOWN = 'Не удалось показать экран этому зрителю';
/** Encoders send a little more than they are told. */
const ENCODER_MARGIN = 0.96;
const SOUND: SenderLimits = { priority: 'low', maxBitrate: 128_000 };

interface ShareOptions {
  room: BareJid;
  viewers(): readonly OneWaySession[];
  /** The user has ended it with the system's own button, or the window is closed. */
  onEnd(): void;
}

/** The own screen, while the others can see it. */
export class ScreenShare {
  private readonly life = new AbortController();
  private shown: { capture: CaptureHandle; choice: ScreenShareChoice } | null = null;
  private limits: SenderLimits = { priority: 'low' };

  constructor(private readonly options: ShareOptions) {
    currentCall.begin(this.life.signal);
    useCabin.setState({ screenRoom: options.room });
    this.tellRoom();
  }

  /** Whoever watches sees this from now on. */
  show(capture: CaptureHandle, choice: ScreenShareChoice): void {
    this.shown?.capture.stop();
    this.shown = { capture, choice };
    capture.stream.getVideoTracks()[0]?.addEventListener('ended', () => {
      if (this.shown?.capture === capture) this.options.onEnd();
    });
    for (const viewer of this.options.viewers()) {
      for (const track of capture.stream.getTracks()) {
        viewer.replace(track).catch((error) => {
          appLog.warn('call', '[screen] not replaced', error);
        });
      }
    }
    this.fit();
  }

  /** For somebody who wants to see it. */
  terms(): OneWayTerms {
    const { stream } = this.shown?.capture ?? {};
    return {
      media: { audio: stream?.getAudioTracks()[0], video: stream?.getVideoTracks()[0] },
      // There is room for sound from the start: another screen may come with some.
      directions: { audio: 'sendonly', video: 'sendonly' },
      limits: ({ kind }) => (kind === 'audio' ? SOUND : this.limits),
      life: this.life.signal,
      onEnd: (_why, error) => {
        if (error) showToast(NOT_SHOWN);
      },
    };
  }

  /** The more watch, the less each of them gets. */
  fit(): void {
    const viewers = this.options.viewers();
    if (!this.shown || viewers.length === 0) return;
    const { capture, choice } = this.shown;
    const { maxBitrate, codec, ...size } = screenShareQuality(viewers.length, choice);
    this.limits = {
      ...{ priority: 'low', maxFramerate: size.frameRate },
      maxBitrate: maxBitrate * ENCODER_MARGIN,
      codec,
      // What is written there has to stay readable.
      degradationPreference: 'maintain-resolution',
    };
    capture.stream
      .getVideoTracks()[0]
      ?.applyConstraints({
        width: { max: size.width },
        height: { max: size.height },
        frameRate: { max: size.frameRate },
      })
      .catch((error) => appLog.warn('call', '[screen] constraints', error));
    for (const viewer of viewers) void viewer.tune();
  }

  stop(): void {
    this.life.abort();
    this.shown?.capture.stop();
    this.shown = null;
    useCabin.setState({ screenRoom: null });
    this.tellRoom();
  }

  /** Without a line whoever enters the room again says it there. */
  private tellRoom(): void {
    sendRoomPresence(this.options.room).catch((error) => {
      appLog.warn('call', '[screen] presence failed', error);
    });
  }
}
