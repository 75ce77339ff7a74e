import { type ReactNode, useLayoutEffect } from 'react';
import { IconButton } from '../../kit/IconButton';
import { HangUpButton } from './HangUpButton';
import './CallBar.css';

interface CallBarProps {
  /** How the call stands. */
  line: string;
  /** Who it is with. */
  name: string;
  /** What can be done with it while it is small. */
  children: ReactNode;
  onExpand: () => void;
  hangUp: { title?: string; onClick: () => void };
}

/** A call while the user does something else. */
export function CallBar({ line, name, children, onExpand, hangUp }: CallBarProps) {
  useLayoutEffect(() => {
    countBars(1);
    return () => countBars(-1);
  }, []);
  return (
    <section className="call-bar" aria-label={`Идёт звонок: ${name}`}>
      <button type="button" className="call-bar-names" onClick={onExpand}>
        <span>{line}</span>
        <b>{name}</b>
      </button>
      {children}
      <IconButton icon="fullscreen" title="Развернуть звонок" onClick={onExpand} />
      <HangUpButton {...hangUp} />
    </section>
  );
}

/** On a phone the chat makes room for each. */
function countBars(change: number): void {
  const { dataset } = document.documentElement;
  const count = Number(dataset.callPip ?? 0) + change;
  if (count > 0) dataset.callPip = String(count);
  else delete dataset.callPip;
}
