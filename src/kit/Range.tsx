import type { ComponentProps, CSSProperties } from 'react';
import './Range.css';

interface RangeProps extends ComponentProps<'input'> {
  value: number;
  max: number;
}

/** A slim slider that begins at 0. */
export function Range({ value, max, className = '', ...input }: RangeProps) {
  return (
    <input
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
