import { memo, useMemo } from 'react';
import { UNTITLED } from './export';
import { haveSameLinks, haveSameNames, indexTitles, noteLinkTargets } from './links';
import type { Note } from './vault';

const CENTRE = { x: 140, y: 160 };
const RADIUS = { x: 90, y: 100 };
const TITLE_LENGTH = 16;
/** With more of them the titles cover each other, and cost more than all the rest. */
const MOST_TITLES = 24;
/** Of a title. */
const LINE_HEIGHT = 11;
const LETTER_WIDTH = 5.5;
/** From -1 to 1 across the ring: left of this a title has no room outside. */
const LEFT_EDGE = -0.4;

interface NotesGraphProps {
  notes: readonly Note[];
  selected: string | undefined;
  onSelect: (id: string) => void;
}

interface Node {
  id: string;
  title: string;
  x: number;
  y: number;
}

/**
 * The notes on a ring, and what leads where. Many notes show only the titles about the open one. It
 * rests while a text is written that leads nowhere else.
 */
export const NotesGraph = memo(
  Graph,
  (before, now) =>
    before.selected === now.selected &&
    before.onSelect === now.onSelect &&
    haveSameNames(before.notes, now.notes) &&
    haveSameLinks(before.notes, now.notes),
);

function Graph({ notes, selected, onSelect }: NotesGraphProps) {
  const { nodes, links } = useMemo(() => layOut(notes), [notes]);
  const lines = useMemo(() => draw(links), [links]);
  const own = links.filter((link) => link.some(({ id }) => id === selected));
  const near = new Set([selected, ...own.flat().map(({ id }) => id)]);
  const titled = nodes.length > MOST_TITLES ? nodes.filter(({ id }) => near.has(id)) : nodes;
  return (
    <svg className="notes-graph" viewBox="0 0 280 320" role="img" aria-label="Граф заметок">
      <path d={lines} />
      <path className="selected" d={draw(own)} />
      {nodes.map(({ id, x, y }) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: the list beside it takes the keyboard
        <circle
          key={id}
          className={id === selected ? 'selected' : undefined}
          cx={x}
          cy={y}
          r={id === selected ? 7 : 4.5}
          onClick={() => onSelect(id)}
        />
      ))}
      {placeTitles(titled).map(({ id, title, x, y, textAnchor }) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: as above
        <text key={id} x={x} y={y} textAnchor={textAnchor} onClick={() => onSelect(id)}>
          {title}
        </text>
      ))}
    </svg>
  );
}

function layOut(notes: readonly Note[]) {
  const spread = notes.length < 2 ? 0 : 1;
  const nodes = notes.map(({ id, title }, index): Node => {
    const angle = (2 * Math.PI * index) / Math.max(notes.length, 1) - Math.PI / 2;
    return {
      id,
      title: [...(title.trim() || UNTITLED)].slice(0, TITLE_LENGTH).join(''),
      x: CENTRE.x + spread * RADIUS.x * Math.cos(angle),
      y: CENTRE.y + spread * RADIUS.y * Math.sin(angle),
    };
  });
  const places = new Map(nodes.map((node) => [node.id, node]));
  const titles = indexTitles(notes);
  const links = notes.flatMap((note) =>
    noteLinkTargets(note, titles).map((id) =>
      [note.id, id].flatMap((end) => places.get(end) ?? []),
    ),
  );
  return { nodes, links };
}

/** Beside their dots, and neither on the others of the ring nor on each other. */
function placeTitles(nodes: readonly Node[]) {
  const taken: { left: number; right: number; y: number }[] = [];
  return nodes.map((node) => {
    const across = (node.x - CENTRE.x) / RADIUS.x;
    const down = (node.y - CENTRE.y) / RADIUS.y;
    const isInside = across < LEFT_EDGE;
    const endsHere = across < 0 && !isInside;
    const x = node.x + (endsHere ? -10 : 10);
    let y = node.y + 4 + 10 * (isInside ? -down : down);
    const width = node.title.length * LETTER_WIDTH;
    const left = endsHere ? x - width : x;
    const right = left + width;
    const isTaken = () =>
      taken.some(
        (other) => Math.abs(other.y - y) < LINE_HEIGHT && other.left < right && left < other.right,
      );
    // Around a note that everything leads to there is no room anyway.
    if (nodes.length <= MOST_TITLES) while (isTaken()) y += down < 0 !== isInside ? -1 : 1;
    taken.push({ left, right, y });
    return { ...node, x, y, textAnchor: endsHere ? ('end' as const) : ('start' as const) };
  });
}

function draw(links: readonly (readonly Node[])[]): string {
  return links.map((link) => `M${link.map(({ x, y }) => `${x} ${y}`).join('L')}`).join('');
}
