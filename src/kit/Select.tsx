import type { ComponentProps } from 'react';
import { Icon } from '../visuals/icons';
import './Select.css';

type FieldProps = Pick<ComponentProps<'select'>, 'ref' | 'onMouseDown' | 'onKeyDown'>;

interface SelectProps<Value extends string> extends FieldProps {
  label: string;
  className?: string;
  options: readonly { id: Value; name: string }[];
  value: Value;
  onChange: (value: Value) => void;
}

/** One of several, where they don't fit side by side. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, className = '', options, value, onChange, ...field } = props;
  return (
    <span className={`select ${className}`}>
      <select
        {...field}
        aria-label={label}
        value={value}
        onChange={({ target }) => {
          const chosen = options[target.selectedIndex];
          if (chosen) onChange(chosen.id);
        }}
      >
        {options.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </select>
      <Icon name="arrow-down" size={14} />
    </span>
  );
}
