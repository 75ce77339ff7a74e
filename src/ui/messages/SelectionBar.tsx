import { useEffect } from 'react';
import type { ChatMessage } from '../../chats/types';
import { Button } from '../../kit/Button';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { useEscape } from '../../kit/overlay';
import { focusComposerWhenFree } from '../parts/focus';
import { useListState } from '../parts/list-state';
import type { ChatFacts } from './chat-facts';
import { askDeleteSelectedForAll, askDeleteSelectedForMe } from './delete-messages';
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
  const canDoNothing = isBusy || chosen.length === 0;
  useEscape(endSelection);
  useEffect(() => focusComposerWhenFree, []);
  return (
    <div className="selection-bar" role="toolbar" aria-label="Выбранные сообщения">
      <output>
        Выбрано {selection.size}
        {deletion && ` · удаляю ${deletion.current} из ${deletion.all}`}
      </output>
      <Button disabled={isBusy} onClick={() => select(messages.map(({ id }) => id))}>
        Все
      </Button>
      <IconButton
        title="Переслать"
        icon="forward"
        disabled={canDoNothing}
        onClick={() => useListState.setState({ forwarded: chosen })}
      />
      <Button
        icon="trash"
        disabled={canDoNothing}
        onClick={() => askDeleteSelectedForMe(chat, chosen)}
      >
        У меня
      </Button>
      <Button
        kind="danger"
        icon="trash"
        disabled={canDoNothing}
        onClick={() => void askDeleteSelectedForAll(chat, chosen)}
      >
        {chat.isRoom ? 'У всех в группе' : 'У всех'}
      </Button>
      <CloseButton disabled={isBusy} onClick={endSelection} />
    </div>
  );
}
