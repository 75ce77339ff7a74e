import { type KeyboardEvent, useEffect, useRef } from 'react';
import type { ChatMessage } from '../../chats/types';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { Icon } from '../../visuals/icons';
import { useChatView } from '../parts/chat-view';
import { focusComposerWhenFree } from '../parts/focus';
import './ChatSearchBar.css';

interface ChatSearchBarProps {
  /** The messages that hold the text. */
  hits: readonly ChatMessage[];
  /** Which of them is shown. */
  current: number;
}

/** Searches the open chat. */
export function ChatSearchBar({ hits, current }: ChatSearchBarProps) {
  const fieldRef = useRef<HTMLInputElement>(null);
  const query = useChatView((view) => view.query);
  const { setQuery, closeSearch, setHit } = useChatView.getState();
  const { length } = hits;
  useEscape(closeSearch);
  useEffect(() => focusComposerWhenFree, []);
  useEffect(() => {
    const frame = requestAnimationFrame(() => fieldRef.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, []);

  function step(by: 1 | -1) {
    const next = hits[(current + by + length) % length];
    if (next) setHit(next);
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
      <output>{query.trim() && (length > 0 ? `${current + 1}/${length}` : '0')}</output>
      <IconButton
        title="Предыдущее (Shift+Enter)"
        icon="arrow-up"
        size="small"
        disabled={length === 0}
        onClick={() => step(-1)}
      />
      <IconButton
        title="Следующее (Enter)"
        icon="arrow-down"
        size="small"
        disabled={length === 0}
        onClick={() => step(1)}
      />
      <CloseButton onClick={closeSearch} />
    </search>
  );
}
