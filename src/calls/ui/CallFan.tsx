import type { CSSProperties } from 'react';
import { IconButton } from '../../kit/IconButton';
import type { IconName } from '../../visuals/icons';
import './CallFan.css';

const STEP_DEG = 34;

export interface FanItem {
  icon: IconName;
  title: string;
  /** For what is on or off. The fan stays open then, to show it. */
  isOn?: boolean;
  run: () => void;
}

/** The less common functions of a call: around its figure, or in a line where pictures are. */
export function CallFan({ items, onClose }: { items: readonly FanItem[]; onClose: () => void }) {
  return (
    <div className="call-fan" role="toolbar" aria-label="Функции звонка">
      {items.map(({ icon, title, isOn, run }, index) => (
        <IconButton
          key={icon}
          icon={icon}
          title={title}
          aria-pressed={isOn}
          style={{ '--angle': `${fanAngle(index, items.length)}deg` } as CSSProperties}
          onClick={() => {
            run();
            if (isOn === undefined) onClose();
          }}
        />
      ))}
    </div>
  );
}

/** From straight up. */
function fanAngle(index: number, count: number): number {
  return (index - (count - 1) / 2) * STEP_DEG;
}
