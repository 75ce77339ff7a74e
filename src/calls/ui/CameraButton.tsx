import { IconButton } from '../../kit/IconButton';
import { showError } from '../../kit/toast';
import { callController } from '../controller';
import type { CallSession } from '../types';

/**
 * For as long as somebody would see the picture, and for whoever shows one already. Before that it only
 * keeps its place: who reaches for the microphone as the other one answers must not show himself.
 */
export function CameraButton({ session: { state, isCameraOn = false } }: { session: CallSession }) {
  return (
    <IconButton
      disabled={state !== 'active' && !isCameraOn}
      className={isCameraOn ? undefined : 'call-unseen'}
      icon="video"
      title={isCameraOn ? 'Выключить камеру' : 'Включить камеру'}
      aria-pressed={!isCameraOn}
      onClick={() => void callController.video?.setCamera(!isCameraOn).catch(showError)}
    />
  );
}

/** What leads to the other camera of this device. */
export function cameraFlip() {
  const { video } = callController;
  return {
    icon: 'camera-flip',
    title: video?.facing === 'environment' ? 'На фронтальную камеру' : 'На основную камеру',
    run: () => void video?.switchCamera().catch(showError),
  } as const;
}
