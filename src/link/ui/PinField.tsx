import './PinField.css';

export interface TypedPin {
  /** Of the other computer; the same wherever it can be typed. */
  pin: string;
  onPin: (pin: string) => void;
}

interface PinFieldProps extends TypedPin {
  name: string;
  example: string;
}

export function PinField({ name, example, pin, onPin }: PinFieldProps) {
  return (
    <label className="link-field">
      {name}
      <input
        className="link-secret"
        inputMode="numeric"
        autoComplete="off"
        placeholder={example}
        value={pin}
        onChange={({ target }) => onPin(target.value.replace(/\D/g, '').slice(0, 12))}
      />
    </label>
  );
}
