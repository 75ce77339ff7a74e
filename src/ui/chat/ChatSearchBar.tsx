import { type KeyboardEvent, useEffect, useRef } from 'react';
import { useEscape } from '../../kit/overlay';
import { Icon } from '../../visuals/icons';
import { focusComposerWhenFree } from '../composer/focus';
import { useChatView } from './chat-view';
import './ChatSearchBar.css';

/** Searches the open chat. `hits` is how many of its messages hold the text. */
export function ChatSearchBar({ hits }: { hits: number }) {
  const fieldRef = useRef<HTMLInputElement>(null);
  const query = useChatView((view) => view.query);
  const hitIndex = useChatView((view) => view.hitIndex);
  const { setQuery, closeSearch, setHitIndex } = useChatView.getState();
  const current = Math.min(hitIndex, hits - 1);
  useEscape(closeSearch);
  useEffect(() => focusComposerWhenFree, []);
  useEffect(() => {
    const frame = requestAnimationFrame(() => fieldRef.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, []);

  function step(by: 1 | -1) {
    if (hits > 0) setHitIndex((current + by + hits) % hits);
  }

  function handleKey(event: KeyboardEvent) {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    step(event.shiftKey ? -1 : 1);
  }

  return (
    <search className="chat-search">
      <Icon name="search" size={16} />
      <input
        ref={fieldRef}
        type="search"
        placeholder="Поиск в этом чате…"
        aria-label="Поиск в этом чате"
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={handleKey}
      />
      <output>{query.trim() && (hits > 0 ? `${current + 1}/${hits}` : '0')}</output>
      <button
        type="button"
        title="Предыдущее (Shift+Enter)"
        disabled={hits === 0}
        onClick={() => step(-1)}
      >
        ↑
      </button>
      <button type="button" title="Следующее (Enter)" disabled={hits === 0} onClick={() => step(1)}>
        ↓
      </button>
      <button type="button" title="Закрыть" onClick={closeSearch}>
        <Icon name="close" size={16} />
      </button>
    </search>
  );
}
