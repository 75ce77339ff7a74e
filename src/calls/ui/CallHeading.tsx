import type { ReactNode } from 'react';

interface CallHeadingProps {
  name: string;
  /** How the call stands. */
  line: string;
  isWeak: boolean;
  note?: string;
  children?: ReactNode;
}

export function CallHeading({ name, line, isWeak, note, children }: CallHeadingProps) {
  return (
    <div className="call-heading">
      {/* The window may open under somebody's typing, and no key of that may answer. */}
      <h2 title={name} tabIndex={-1} data-first-focus>
        {name}
      </h2>
      <p role="status" className={isWeak ? 'weak' : undefined}>
        {line}
      </p>
      {note && <p className="call-note">{note}</p>}
      {children}
    </div>
  );
}
