import { memo, useDeferredValue, useMemo, useState } from 'react';
import { UNTITLED } from './export';
import { haveSameNames } from './links';
import type { Note } from './vault';

interface NoteListProps {
  notes: readonly Note[];
  selected: string | undefined;
  onSelect: (id: string) => void;
}

export const NoteList = memo(function NoteList({ notes, selected, onSelect }: NoteListProps) {
  const [query, setQuery] = useState('');
  const wanted = useDeferredValue(query).trim().toLowerCase();
  const found = useMemo(
    () =>
      notes.filter(
        ({ title, body }) =>
          !wanted || title.toLowerCase().includes(wanted) || body.toLowerCase().includes(wanted),
      ),
    [notes, wanted],
  );
  return (
    <>
      <input
        type="search"
        aria-label="Найти заметку"
        placeholder="найти заметку"
        value={query}
        onChange={({ target }) => setQuery(target.value)}
      />
      <Rows notes={found} selected={selected} onSelect={onSelect} />
    </>
  );
});

/** Rests while a text is written, since it shows none. */
const Rows = memo(
  function Rows({ notes, selected, onSelect }: NoteListProps) {
    return (
      <ul className="notes-list" aria-label="Заметки">
        {notes.map(({ id, title }) => (
          <Row key={id} id={id} title={title} isSelected={id === selected} onSelect={onSelect} />
        ))}
      </ul>
    );
  },
  (before, now) =>
    before.selected === now.selected &&
    before.onSelect === now.onSelect &&
    haveSameNames(before.notes, now.notes),
);

interface RowProps {
  id: string;
  title: string;
  isSelected: boolean;
  onSelect: (id: string) => void;
}

const Row = memo(function Row({ id, title, isSelected, onSelect }: RowProps) {
  return (
    <li>
      <button type="button" aria-current={isSelected} onClick={() => onSelect(id)}>
        {title.trim() || UNTITLED}
      </button>
    </li>
  );
});
