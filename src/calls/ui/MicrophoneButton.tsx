import { IconButton } from '../../kit/IconButton';

interface MicrophoneButtonProps {
  isMuted?: boolean;
  onChange: (isOn: boolean) => void;
  /** Another call has the microphone. */
  isHeld?: boolean;
}

export function MicrophoneButton({ isMuted = false, onChange, isHeld }: MicrophoneButtonProps) {
  const title = isMuted ? 'Включить микрофон' : 'Выключить микрофон';
  return (
    <IconButton
      className={isMuted ? 'call-off' : undefined}
      icon={isMuted ? 'mic-off' : 'mic'}
      title={isHeld ? 'Микрофон занят личным звонком' : title}
      aria-pressed={isMuted}
      disabled={isHeld}
      onClick={() => onChange(isMuted)}
    />
  );
}
