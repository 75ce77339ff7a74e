import type { ComponentProps, CSSProperties } from 'react';
import { followRelease } from './follow-release';
import './Range.css';

interface RangeProps extends ComponentProps<'input'> {
  value: number;
  min?: number;
  max: number;
  /** Gets what was chosen once the user lets go; `onChange` hears of every move. */
  onRelease?: (value: number) => void;
}

/** A slim slider. */
export function Range({ value, min = 0, max, onRelease, className = '', ...input }: RangeProps) {
  return (
    <input
      ref={onRelease && followRelease(onRelease)}
      type="range"
      className={`range ${className}`}
      min={min}
      max={max}
      value={value}
      style={{ '--done': (value - min) / (max - min) } as CSSProperties}
      {...input}
    />
  );
}
