/*
 * Wraps the browser's own select with an arrow icon and reports a choice by its typed id; the
 * parent holds the value.
 */
import { Icon } from '../../visuals/icons';
import './Select.css';

interface SelectProps<Value extends string> {
  label: string;
  options: readonly { id: Value; name: string }[];
  value: Value;
  onChange: (value: Value) => void;
}

/** One of several, where they don't fit side by side. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, options, value, onChange } = props;
  return (
    <span className="rooms-select">
      <select
        aria-label={label}
        value={value}
        onChange={({ target }) => {
          // Looking the option up by its place keeps the type Value, which target.value would lose
          // to string. With nothing selected the index is -1, the lookup gives undefined and
          // onChange isn't called.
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
