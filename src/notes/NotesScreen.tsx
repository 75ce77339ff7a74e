import { useCallback, useDeferredValue, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { currentAccount } from '../chats/account';
import { serverNow } from '../chats/server-clock';
import { Button } from '../kit/Button';
import { registerBackHandler } from '../kit/back-stack';
import { HelpPopover } from '../kit/HelpPopover';
import { IconButton } from '../kit/IconButton';
import { errorText, Failure } from '../platform/failure';
import { UNTITLED } from './export';
import { LegacyQuestion } from './LegacyQuestion';
import { NoteList } from './NoteList';
import { NotesGraph } from './NotesGraph';
import { type NotesPanel, NotesTools } from './NotesTools';
import { accountNotes, useNotes } from './notes-store';
import { SaveProblem } from './SaveProblem';
import { editNote, type Note, newNote, restoreNote, TRASH_DAYS, trashNote } from './vault';
import './NotesScreen.css';

/** The same as in the style sheet. */
const ONE_AT_A_TIME = '(max-width: 640px)';

/** Notes that lead to each other. Typing only waits for the field: list and graph follow. */
export function NotesScreen() {
  const vault = useNotes((state) => state.vault);
  const isLoaded = useNotes((state) => state.isLoaded);
  const isUnread = useNotes((state) => !state.isLoaded && state.problem !== null);
  const shownNotes = useDeferredValue(vault.notes);
  const [chosen, setChosen] = useState('');
  const [panel, setPanel] = useState<NotesPanel>('list');
  /** A new list has no search, which could hide a new note. */
  const [listNumber, setListNumber] = useState(0);
  /** On a phone the note covers the list. */
  const [isOpen, setOpen] = useState(false);
  // What is typed on must not land in another note when this one has gone, in whatever window.
  const selected = chosen ? vault.notes.find(({ id }) => id === chosen) : vault.notes[0];
  const titleRef = useRef<HTMLInputElement>(null);
  const textRef = useRef<HTMLTextAreaElement>(null);
  const { change, refresh, flush } = accountNotes();

  useEffect(() => {
    const look = () => {
      if (document.visibilityState === 'visible') void refresh();
      else void flush();
    };
    if (accountNotes().store.getState().problem) look();
    document.addEventListener('visibilitychange', look);
    return () => {
      document.removeEventListener('visibilitychange', look);
      void flush();
    };
  }, [refresh, flush]);

  useEffect(() => {
    if (!isOpen) return;
    return registerBackHandler(() => {
      const coversList = matchMedia(ONE_AT_A_TIME).matches;
      if (coversList) setOpen(false);
      return coversList;
    });
  }, [isOpen]);

  const select = useCallback((id: string): void => {
    setChosen(id);
    setOpen(true);
  }, []);

  function create(): void {
    const note = newNote(serverNow());
    flushSync(() => {
      change({ ...vault, notes: [note, ...vault.notes] });
      setPanel('list');
      setListNumber(listNumber + 1);
      select(note.id);
    });
    // Its maker goes on writing, and begins with the name.
    titleRef.current?.focus();
    titleRef.current?.select();
  }

  function edit(note: Note, fields: Partial<Note>): void {
    change(editNote(vault, note, fields, serverNow()));
  }

  function throwAway({ id }: Note): void {
    change(trashNote(vault, id, serverNow()));
    setChosen('');
    setOpen(false);
  }

  if (!isLoaded) {
    return <p role="status">{isUnread ? errorText(new Failure('notes_unread')) : 'Открываем…'}</p>;
  }
  const list = { notes: shownNotes, selected: selected?.id, onSelect: select };
  return (
    <div className={isOpen ? 'notes open' : 'notes'}>
      <p className="notes-lead">
        Заметки на этом устройстве
        <HelpPopover title="Как связывать заметки">
          <p>
            Связь – точное название другой заметки в двойных скобках: [[Другая заметка]]. Из этих
            связей строится граф.
          </p>
          <p>
            {currentAccount().jid
              ? 'Заметки видны только в вашем аккаунте. Резервная копия переносит их вместе с чатами.'
              : 'Без аккаунта заметки видны всем, кто откроет приложение на этом устройстве.'}{' '}
            Удалённые лежат в корзине {TRASH_DAYS} дней.
          </p>
        </HelpPopover>
      </p>
      <SaveProblem />
      <LegacyQuestion />
      <aside>
        <NotesTools
          notes={vault.notes}
          trashed={vault.trash.length}
          panel={panel}
          onPanel={(wanted) => setPanel(wanted === panel ? 'list' : wanted)}
          onNew={create}
        />
        {panel === 'graph' && <NotesGraph {...list} />}
        {panel !== 'trash' ? (
          <NoteList key={listNumber} {...list} />
        ) : (
          <ul className="notes-trash" aria-label="Корзина">
            {vault.trash.length === 0 && <li>Корзина пуста</li>}
            {vault.trash.map(({ id, title }) => (
              <li key={id}>
                <span>{title.trim() || UNTITLED}</span>
                <Button
                  onClick={() => {
                    change(restoreNote(vault, id, serverNow()));
                    select(id);
                  }}
                >
                  Вернуть
                </Button>
              </li>
            ))}
          </ul>
        )}
      </aside>
      {selected ? (
        <article key={selected.id}>
          <header>
            <IconButton
              className="notes-back"
              icon="arrow-left"
              title="К списку"
              onClick={() => setOpen(false)}
            />
            {/* Drawn behind the name, but Tab passes it by on the way to the text, where a blank is typed next. */}
            <IconButton
              className="notes-throw"
              icon="trash"
              title="В корзину"
              onClick={() => throwAway(selected)}
              // Whoever types a sentence here means the note, and its first blank would throw that away.
              onKeyDown={({ key }) => {
                if (key.length === 1 && key !== ' ') textRef.current?.focus();
              }}
            />
            <input
              ref={titleRef}
              aria-label="Название"
              placeholder="Название"
              enterKeyHint="next"
              value={selected.title}
              onChange={({ target }) => edit(selected, { title: target.value })}
              onKeyDown={(event) => {
                if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
                event.preventDefault();
                textRef.current?.focus();
              }}
            />
          </header>
          <textarea
            ref={textRef}
            aria-label="Текст"
            placeholder="Текст. Ссылка: [[Название]]"
            value={selected.body}
            onChange={({ target }) => edit(selected, { body: target.value })}
          />
        </article>
      ) : (
        <p className="notes-empty">
          {vault.notes.length > 0
            ? 'Этой заметки больше нет. Выберите другую.'
            : 'Пока пусто. Создайте первую заметку.'}
        </p>
      )}
      <NotesGraph {...list} />
    </div>
  );
}
