import { useId } from 'react';
import './Choice.css';

interface ChoiceProps<Value extends string> {
  label: string;
  options: readonly { id: Value; name: string; hint?: string }[];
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
      {options.map(({ id, name, hint }) => (
        <label key={id} title={hint}>
          <input type="radio" name={group} checked={id === value} onChange={() => onChange(id)} />
          {name}
        </label>
      ))}
    </fieldset>
  );
}
