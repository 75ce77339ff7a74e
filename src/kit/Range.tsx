import type { ComponentProps, CSSProperties } from 'react';
import { followRelease } from './follow-release';
import './Range.css';

interface RangeProps extends ComponentProps<'input'> {
  value: number;
  max: number;
  /** Gets what was chosen once the user lets go; `onChange` hears of every move. */
  onRelease?: (value: number) => void;
}

/** A slim slider that begins at 0. */
export function Range({ value, max, onRelease, className = '', ...input }: RangeProps) {
  return (
    <input
      ref={onRelease && followRelease(onRelease)}
      type="range"
      className={`range ${className}`}
      min={0}
      max={max}
      value={value}
      style={{ '--done': value / max } as CSSProperties}
      {...input}
    />
  );
}
