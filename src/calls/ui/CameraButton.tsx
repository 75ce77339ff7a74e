import { IconButton } from '../../kit/IconButton';
import { showError } from '../../kit/toast';
import { callController } from '../controller';

export function CameraButton({ isOn = false }: { isOn?: boolean }) {
  return (
    <IconButton
      className={isOn ? undefined : 'call-off'}
      icon="video"
      title={isOn ? 'Выключить камеру' : 'Включить камеру'}
      aria-pressed={!isOn}
      onClick={() => void callController.video?.setCamera(!isOn).catch(showError)}
    />
  );
}
