import type { KeyboardEvent } from 'react';
import './Choice.css';

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowLeft: -1 };

interface TabsProps<Id extends string> {
  label: string;
  tabs: readonly { id: Id; name: string }[];
  value: Id;
  onChange: (id: Id) => void;
}

/** A few pages, of which one is shown below. The arrow keys lead from one to the next in a ring. */
export function Tabs<Id extends string>({ label, tabs, value, onChange }: TabsProps<Id>) {
  function walk({ key, currentTarget }: KeyboardEvent): void {
    const step = STEPS[key];
    if (!step) return;
    const at = (tabs.findIndex(({ id }) => id === value) + step + tabs.length) % tabs.length;
    const next = tabs[at];
    if (next) onChange(next.id);
    (currentTarget.children[at] as HTMLElement).focus();
  }

  return (
    <div className="choice" role="tablist" aria-label={label} onKeyDown={walk}>
      {tabs.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === value}
          tabIndex={id === value ? 0 : -1}
          onClick={() => onChange(id)}
        >
          {name}
        </button>
      ))}
    </div>
  );
}
