import { IconButton } from '../../kit/IconButton';

interface HangUpButtonProps {
  title?: string;
  onClick: () => void;
}

export function HangUpButton({ title = 'Положить трубку', onClick }: HangUpButtonProps) {
  return <IconButton className="call-hang-up" icon="phone-down" title={title} onClick={onClick} />;
}
