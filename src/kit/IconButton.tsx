import type { ComponentProps } from 'react';
import { Icon, type IconName } from '../visuals/icons';
import './buttons.css';

interface IconButtonProps extends ComponentProps<'button'> {
  /** What it does: shown to those who point at it, and read out to those who don't see it. */
  title: string;
  icon?: IconName;
  /** "small" stands in lines and at the edges of panels. */
  size?: 'normal' | 'small';
  kind?: 'plain' | 'primary' | 'danger';
}

/** A button with a picture. What an icon can't show comes as its children. */
export function IconButton(props: IconButtonProps) {
  const { title, icon, size = 'normal', kind = 'plain', className, children, ...button } = props;
  return (
    <button
      type="button"
      className={['icon-button', size, kind, className].filter(Boolean).join(' ')}
      title={title}
      aria-label={title}
      {...button}
    >
      {icon && <Icon name={icon} size={size === 'small' ? 16 : 20} />}
      {children}
    </button>
  );
}

/** The same cross wherever something can be put away. */
export function CloseButton({ title = 'Закрыть', ...button }: Partial<IconButtonProps>) {
  return <IconButton title={title} icon="close" size="small" {...button} />;
}
