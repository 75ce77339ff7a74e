import { useEffect, useState } from 'react';
import { TextField } from '../../kit/TextField';
import { shownScreen } from '../../platform/shown-screen';
import './PinField.css';

interface PinFieldProps {
  name: string;
  example: string;
  /** Of one other computer. Whoever else is called with it could find it out. */
  pin: string;
  onPin: (pin: string) => void;
}

/** Digits that somebody says over the telephone: they show while they are typed, unless others see this screen. */
export function PinField({ name, example, pin, onPin }: PinFieldProps) {
  const [isShown, setShown] = useState(false);
  useEffect(() => shownScreen.onBegin(() => setShown(false)), []);
  return (
    <TextField
      caption={name}
      className={isShown ? undefined : 'link-secret'}
      inputMode="numeric"
      autoComplete="off"
      placeholder={example}
      value={pin}
      onFocus={() => setShown(!shownScreen.isSeen())}
      onBlur={() => setShown(false)}
      onChange={({ target }) => onPin(target.value.replace(/\D/g, '').slice(0, 12))}
    />
  );
}
