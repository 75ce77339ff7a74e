import { type FormEvent, useEffect, useRef, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { IconButton } from '../../kit/IconButton';
import { TextField } from '../../kit/TextField';
import { typeThere } from '../desk-actions';
import { sendDeskChat } from '../link';
import { linkRole, tellAtDesk, useDeskState, useLinkSession } from '../state';
import { DeskMicrophone } from './DeskMicrophone';
import './DeskChat.css';

const MOST_CHARACTERS = 2000;

/** The two talk and write while they are connected; nothing of it stays. */
export function DeskChat({ hasMicrophone }: { hasMicrophone: boolean }) {
  return (
    <div className="desk-chat">
      <Lines />
      <div className="desk-chat-bar">
        {hasMicrophone && <DeskMicrophone />}
        <TextForm />
      </div>
    </div>
  );
}

function Lines() {
  const lines = useDeskState((desk) => desk.chat);
  const logRef = useRef<HTMLDivElement>(null);
  // The newest line is seen, however many there are.
  useEffect(() => {
    if (lines.length > 0) logRef.current?.lastElementChild?.scrollIntoView({ block: 'nearest' });
  }, [lines]);
  return (
    <div ref={logRef} className="desk-chat-log" role="log" aria-label="Чат сеанса">
      {lines.map(({ from, text, at }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may be written in one moment
        <p key={`${at} ${index}`} className={from === 'me' ? 'own' : undefined}>
          {text}
        </p>
      ))}
    </div>
  );
}

function TextForm() {
  const [text, setText] = useState('');
  const isWatching = useLinkSession((session) => linkRole(session) === 'watch');
  const isControlled = useDeskState((desk) => desk.control === 'on');
  const canType = isWatching && isControlled && !getBridge().clipboardReadText;

  function type(): void {
    if (text) void typeThere(text);
    setText('');
  }

  function send(event: FormEvent): void {
    event.preventDefault();
    const refusal = sendDeskChat(text);
    if (refusal) tellAtDesk(refusal);
    else setText('');
  }
  return (
    <form onSubmit={send}>
      <TextField
        aria-label="Сообщение в сеанс"
        placeholder="Сообщение в сеанс"
        autoComplete="off"
        maxLength={MOST_CHARACTERS}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      {canType && <IconButton icon="edit" title="Напечатать на компьютере" onClick={type} />}
      <IconButton type="submit" kind="primary" icon="send" title="Отправить" />
    </form>
  );
}
