import { useId } from 'react';
import './Choice.css';

interface ChoiceProps<Value extends string> {
  label: string;
  /** A note stands below the name, a hint shows when the pointer rests there. */
  options: readonly { id: Value; name: string; hint?: string; note?: string }[];
  value: Value;
  disabled?: boolean;
  onChange: (value: Value) => void;
}

/** A few possibilities side by side, of which one holds. */
export function Choice<Value extends string>({
  label,
  options,
  value,
  disabled,
  onChange,
}: ChoiceProps<Value>) {
  const group = useId();
  return (
    <fieldset className="choice" aria-label={label} disabled={disabled}>
      {options.map(({ id, name, hint, note }) => (
        <label key={id} title={hint}>
          <input type="radio" name={group} checked={id === value} onChange={() => onChange(id)} />
          {name}
          {note && <small>{note}</small>}
        </label>
      ))}
    </fieldset>
  );
}
