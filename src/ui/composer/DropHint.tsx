import './DropHint.css';

/** Covers what would take the files that hover over it. */
export function DropHint({ text }: { text: string }) {
  return <div className="drop-hint">{text}</div>;
}
