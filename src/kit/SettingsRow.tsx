import type { ReactNode } from 'react';
import { followRelease } from './follow-release';
import './SettingsRow.css';

interface SettingsRowProps {
  title: string;
  description?: ReactNode;
  /** A label makes the whole row belong to its one control. */
  as?: 'div' | 'label';
  /** In a narrow window so much text needs its whole width, and the control stands below. */
  isLong?: boolean;
  /** The control, at the side. */
  children?: ReactNode;
}

/** One line of a settings page. */
export function SettingsRow(props: SettingsRowProps) {
  const { title, description, as: Row = 'div', isLong, children } = props;
  return (
    <Row className={`settings-cell settings-row${isLong ? ' long' : ''}`}>
      <span className="settings-row-text">
        <b>{title}</b>
        {description && <small>{description}</small>}
      </span>
      {children}
    </Row>
  );
}

interface ToggleProps {
  title: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}

/** Something that is either on or off. */
export function ToggleRow({ description, ...toggle }: ToggleProps & { description?: ReactNode }) {
  return (
    <SettingsRow title={toggle.title} description={description} as="label">
      <ToggleSwitch {...toggle} />
    </SettingsRow>
  );
}

/** The same where it stands in another line. */
export function ToggleSwitch({ title, checked, disabled, onChange }: ToggleProps) {
  return (
    <button
      type="button"
      role="switch"
      className="toggle-switch"
      aria-label={title}
      aria-checked={checked}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    />
  );
}

interface VolumeRowProps {
  title: string;
  description: string;
  /** 0 to 100. */
  value: number;
  onChange: (value: number) => void;
  /** The user has let go of the slider, and may want to hear what was chosen. */
  onRelease?: () => void;
}

export function VolumeRow({ title, description, value, onChange, onRelease }: VolumeRowProps) {
  return (
    <SettingsRow title={title} description={description} as="label">
      <input
        ref={onRelease && followRelease(onRelease)}
        type="range"
        className="volume-slider"
        aria-label={title}
        min={0}
        max={100}
        step={5}
        value={value}
        onChange={(event) => onChange(event.target.valueAsNumber)}
      />
      <output className="volume-value">{value}%</output>
    </SettingsRow>
  );
}
