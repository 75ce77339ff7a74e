import { useEffect, useEffectEvent, useRef } from 'react';
import { defaultCameraFacing } from '../../media/own/capture';
import { openDevices } from '../../media/own/recording';
import { appLog } from '../../platform/log';
import { scanCode } from './scan-code';

/** A code of this size is read at arm's length. */
const PICTURE = { width: { ideal: 1920 }, height: { ideal: 1080 }, facingMode: 'environment' };

interface CodeScannerProps {
  onCode(text: string): void;
  onFail(reason: string): void;
}

/** Shows what the camera sees until there is a QR code in it. The camera is open only here. */
export function CodeScanner({ onCode, onFail }: CodeScannerProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const tellCode = useEffectEvent(onCode);
  const tellFailure = useEffectEvent(onFail);

  useEffect(() => {
    const closing = new AbortController();
    const { signal } = closing;
    async function scan(video: HTMLVideoElement) {
      video.srcObject = await openDevices({ video: PICTURE }, signal);
      await video.play();
      tellCode(await scanCode(video, signal));
    }
    const scanning = videoRef.current && scan(videoRef.current);
    scanning?.catch((error) => {
      if (signal.aborted) return;
      appLog.warn('transfer', 'no camera', error);
      tellFailure(reasonOf(error));
    });
    return () => closing.abort();
  }, []);

  // People aim as in a mirror when the camera looks at them.
  const isMirrored = defaultCameraFacing() === 'user';
  return (
    <video
      ref={videoRef}
      className={isMirrored ? 'code-scanner mirrored' : 'code-scanner'}
      aria-label="Камера"
      muted
      playsInline
    />
  );
}

function reasonOf(error: unknown): string {
  const { name, message } = error instanceof Error ? error : new Error(String(error));
  if (name === 'NotAllowedError') return 'нет разрешения';
  if (name === 'NotFoundError' || name === 'OverconstrainedError')
    return 'её нет на этом устройстве';
  return name === 'NotReadableError' ? 'она занята другой программой' : message;
}
