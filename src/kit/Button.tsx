import type { ComponentProps } from 'react';
import { Icon, type IconName } from '../visuals/icons';
import './buttons.css';

interface ButtonProps extends ComponentProps<'button'> {
  /** "primary" is what most people want next; "danger" takes something away. */
  kind?: 'plain' | 'primary' | 'danger';
  icon?: IconName;
}

/** A button with a text. */
export function Button({ kind = 'plain', icon, className, children, ...button }: ButtonProps) {
  return (
    <button
      type="button"
      className={['button', kind, className].filter(Boolean).join(' ')}
      {...button}
    >
      {icon && <Icon name={icon} size={18} />}
      {children}
    </button>
  );
}
