import { IconButton } from '../../kit/IconButton';
import { callController } from '../controller';

export function MicrophoneButton({ isMuted = false }: { isMuted?: boolean }) {
  return (
    <IconButton
      className={isMuted ? 'call-off' : undefined}
      icon={isMuted ? 'mic-off' : 'mic'}
      title={isMuted ? 'Включить микрофон' : 'Выключить микрофон'}
      aria-pressed={isMuted}
      onClick={() => callController.setMicOn(isMuted)}
    />
  );
}
