import { detectPlatform } from '../../platform/detect';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import { micConstraints, noiseSuppressionOn } from './capture';
import { listMediaDevices } from './devices';
import { openDevices } from './recording';

/** Plugging in a headset is several changes in a row. */
const SETTLE_MS = 400;
/** One that keeps ending would be opened again for ever. */
const MOST_REVIVALS = 3;
const REVIVALS_MS = 15_000;

type ChangeReason = 'ended' | 'chosen-back' | 'default-changed' | 'other-sound';

export interface MicProbe {
  readyState: MediaStreamTrackState;
  deviceId?: string;
  groupId?: string;
}

interface WatchOptions {
  stream: MediaStream;
  /** Ends the watch, and every microphone that it opened. */
  life: AbortSignal;
  onReopening(reason: ChangeReason): void;
  /** `track` already stands in the stream for the old one, and is as loud or mute as that was. */
  onReopened(track: MediaStreamTrack): void;
  onLost(): void;
}

/** Keeps a stream's microphone the one that the user means while devices come and go. */
export function watchMicrophone(options: WatchOptions): void {
  const { stream, life, onReopening, onReopened, onLost } = options;
  const { mediaDevices } = navigator;
  if (!mediaDevices) return;
  // There the system itself chooses, and sends the sound where it belongs.
  const isChosenBySystem = detectPlatform() === 'android';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let checking = Promise.resolve();
  let isSuppressed = noiseSuppressionOn();
  let endedAt: readonly number[] = [];

  async function check(): Promise<void> {
    const [old] = stream.getAudioTracks();
    if (!old || life.aborted) return;
    const isOtherSound = isSuppressed !== noiseSuppressionOn();
    const reason = (await deviceReason(old)) ?? (isOtherSound ? 'other-sound' : null);
    if (!reason || life.aborted) return;
    isSuppressed = noiseSuppressionOn();
    if (reason === 'ended') {
      const now = Date.now();
      endedAt = [...endedAt.filter((at) => now - at < REVIVALS_MS), now];
      if (endedAt.length > MOST_REVIVALS) {
        onLost();
        return;
      }
    }
    // A device that is in use sounds for everybody as for the first.
    if (reason === 'other-sound') old.stop();
    onReopening(reason);
    const next = await reopen(old).catch((error) => {
      appLog.warn('media', 'microphone not reopened', error);
    });
    if (life.aborted) return;
    if (!next) {
      onLost();
      return;
    }
    next.enabled = old.enabled;
    old.stop();
    stream.removeTrack(old);
    stream.addTrack(next);
    next.addEventListener('ended', soon);
    onReopened(next);
  }

  async function deviceReason(old: MediaStreamTrack): Promise<ChangeReason | null> {
    const { readyState } = old;
    if (isChosenBySystem) return readyState === 'ended' ? 'ended' : null;
    const inputs = (await listMediaDevices()).filter(({ kind }) => kind === 'audioinput');
    const { deviceId, groupId } = old.getSettings();
    const chosenId = useSettings.getState().audioInputId;
    return micChangeReason({ track: { readyState, deviceId, groupId }, chosenId, inputs });
  }

  async function reopen(old: MediaStreamTrack): Promise<MediaStreamTrack | undefined> {
    const open = async () => openDevices(await micConstraints(), life);
    const opened = await open().catch((error) => {
      if (old.readyState === 'ended') throw error;
      // Some systems open one microphone at a time.
      old.stop();
      return open();
    });
    return opened.getAudioTracks()[0];
  }

  function soon(): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      checking = checking.then(check).catch((error) => {
        appLog.warn('media', 'microphone not checked', error);
      });
    }, SETTLE_MS);
  }

  mediaDevices.addEventListener('devicechange', soon, { signal: life });
  stream.getAudioTracks()[0]?.addEventListener('ended', soon, { signal: life });
  const stopFollowing = useSettings.subscribe((now, before) => {
    const isSame = now.noiseSuppression === before.noiseSuppression;
    if (!isSame || now.audioInputId !== before.audioInputId) soon();
  });
  life.addEventListener('abort', () => {
    clearTimeout(timer);
    stopFollowing();
  });
}

/** Why the microphone in use is no longer the right one; null while it is. */
export function micChangeReason({
  track,
  chosenId,
  inputs,
}: {
  track: MicProbe;
  chosenId: string;
  inputs: readonly Pick<MediaDeviceInfo, 'deviceId' | 'groupId'>[];
}): ChangeReason | null {
  if (!inputs.some(({ deviceId }) => deviceId)) return null;
  if (track.readyState === 'ended') return 'ended';
  const isOn = ({ groupId }: { groupId: string }) => Boolean(groupId) && groupId === track.groupId;
  const isChoice = chosenId !== '' && chosenId !== 'default';
  const chosen = isChoice && inputs.find(({ deviceId }) => deviceId === chosenId);
  if (chosen) return chosen.deviceId === track.deviceId || isOn(chosen) ? null : 'chosen-back';
  const standard = inputs.find(({ deviceId }) => deviceId === 'default');
  const areKnown = Boolean(standard?.groupId && track.groupId);
  return standard && areKnown && !isOn(standard) ? 'default-changed' : null;
}
