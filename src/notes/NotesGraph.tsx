import { memo, useMemo } from 'react';
import { UNTITLED } from './export';
import { indexTitles, noteLinkTargets } from './links';
import type { Note } from './vault';

const CENTRE = { x: 140, y: 160 };
const RADIUS = { x: 90, y: 100 };
const TITLE_LENGTH = 16;

interface NotesGraphProps {
  notes: readonly Note[];
  selected: string | undefined;
  onSelect: (id: string) => void;
}

/** The notes on a ring, and what leads where. */
export const NotesGraph = memo(function NotesGraph({ notes, selected, onSelect }: NotesGraphProps) {
  const { nodes, lines } = useMemo(() => layOut(notes), [notes]);
  return (
    <svg className="notes-graph" viewBox="0 0 280 320" role="img" aria-label="Граф заметок">
      <path d={lines} />
      {nodes.map(({ id, x, y, title }) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: the list beside it takes the keyboard
        <g
          key={id}
          className={id === selected ? 'selected' : undefined}
          onClick={() => onSelect(id)}
        >
          <circle cx={x} cy={y} r={id === selected ? 7 : 4.5} />
          <text x={x + 10} y={y + 4}>
            {title}
          </text>
        </g>
      ))}
    </svg>
  );
});

function layOut(notes: readonly Note[]) {
  const spread = notes.length < 2 ? 0 : 1;
  const nodes = notes.map(({ id, title }, index) => {
    const angle = (2 * Math.PI * index) / Math.max(notes.length, 1) - Math.PI / 2;
    return {
      id,
      title: [...(title || UNTITLED)].slice(0, TITLE_LENGTH).join(''),
      x: CENTRE.x + spread * RADIUS.x * Math.cos(angle),
      y: CENTRE.y + spread * RADIUS.y * Math.sin(angle),
    };
  });
  const places = new Map(nodes.map((node) => [node.id, node]));
  const titles = indexTitles(notes);
  const lines = notes.flatMap((note) => {
    const from = places.get(note.id);
    return noteLinkTargets(note, titles).map((id) => {
      const to = places.get(id);
      return `M${from?.x} ${from?.y}L${to?.x} ${to?.y}`;
    });
  });
  return { nodes, lines: lines.join('') };
}
