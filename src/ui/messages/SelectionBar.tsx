import { useEffect } from 'react';
import { useEscape } from '../../kit/overlay';
import type { ChatMessage } from '../../session/types';
import { Icon } from '../../visuals/icons';
import { focusComposerWhenFree } from '../composer/focus';
import type { ChatFacts } from './chat-facts';
import { askDeleteSelectedForAll, askDeleteSelectedForMe } from './delete-messages';
import { useListState } from './list-state';
import './SelectionBar.css';

interface SelectionBarProps {
  chat: ChatFacts;
  messages: readonly ChatMessage[];
  selection: ReadonlySet<string>;
}

/** What can be done with the chosen messages. */
export function SelectionBar({ chat, messages, selection }: SelectionBarProps) {
  const deletion = useListState((list) => list.deletion);
  const { endSelection, select } = useListState.getState();
  const chosen = messages.filter(({ id }) => selection.has(id));
  const isBusy = deletion !== null;
  const cannotDelete = isBusy || chosen.length === 0;
  useEscape(endSelection);
  useEffect(() => focusComposerWhenFree, []);
  return (
    <div className="selection-bar" role="toolbar" aria-label="Выбранные сообщения">
      <output>
        Выбрано {selection.size}
        {deletion && ` · удаляю ${deletion.current} из ${deletion.all}`}
      </output>
      <button type="button" disabled={isBusy} onClick={() => select(messages.map(({ id }) => id))}>
        Все
      </button>
      <button
        type="button"
        disabled={cannotDelete}
        onClick={() => askDeleteSelectedForMe(chat, chosen)}
      >
        <Icon name="trash" size={16} />У меня
      </button>
      <button
        type="button"
        className="danger"
        disabled={cannotDelete}
        onClick={() => void askDeleteSelectedForAll(chat, chosen)}
      >
        <Icon name="trash" size={16} />
        {chat.isRoom ? 'У всех в группе' : 'У всех'}
      </button>
      <button type="button" title="Закрыть" disabled={isBusy} onClick={endSelection}>
        <Icon name="close" size={16} />
      </button>
    </div>
  );
}
