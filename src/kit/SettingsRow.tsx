import type { ReactNode } from 'react';
import './SettingsRow.css';

interface SettingsRowProps {
  title: string;
  description?: ReactNode;
  /** A label makes the whole row belong to its one control. */
  as?: 'div' | 'label';
  /** The control, at the side. */
  children?: ReactNode;
}

/** One line of a settings page. */
export function SettingsRow({ title, description, as: Row = 'div', children }: SettingsRowProps) {
  return (
    <Row className="settings-row">
      <span className="settings-row-text">
        <b>{title}</b>
        {description && <small>{description}</small>}
      </span>
      {children}
    </Row>
  );
}

interface ToggleRowProps {
  title: string;
  description?: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/** Something that is either on or off. */
export function ToggleRow({ title, description, checked, onChange }: ToggleRowProps) {
  return (
    <SettingsRow title={title} description={description} as="label">
      <button
        type="button"
        role="switch"
        className="toggle-switch"
        aria-label={title}
        aria-checked={checked}
        onClick={() => onChange(!checked)}
      />
    </SettingsRow>
  );
}
