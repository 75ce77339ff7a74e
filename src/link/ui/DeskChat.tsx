import { type FormEvent, useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { IconButton } from '../../kit/IconButton';
import { showToast } from '../../kit/toast';
import { sendDeskChat, setDeskMic } from '../link';
import { useDeskState } from '../state';
import './DeskChat.css';

const MOST_CHARACTERS = 2000;

/** The two talk and write while they are connected; nothing of it stays. */
export function DeskChat() {
  const voiceReady = useDeskState((desk) => desk.voiceReady);
  return (
    <div className="desk-chat">
      <Lines />
      <div className="desk-chat-bar">
        {voiceReady && <Microphone />}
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

function Microphone() {
  const micOn = useDeskState((desk) => desk.micOn);
  async function change(): Promise<void> {
    const refusal = await setDeskMic(!micOn);
    if (refusal) showToast(refusal);
  }
  return (
    <Button
      kind={micOn ? 'primary' : 'plain'}
      icon={micOn ? 'mic' : 'mic-off'}
      className="desk-chat-mic"
      title={micOn ? 'Выключить микрофон в сеансе' : 'Говорить в сеансе'}
      aria-pressed={micOn}
      onClick={() => void change()}
    >
      <span>{micOn ? 'Микрофон вкл.' : 'Микрофон'}</span>
    </Button>
  );
}

function TextForm() {
  const [text, setText] = useState('');
  function send(event: FormEvent): void {
    event.preventDefault();
    const refusal = sendDeskChat(text);
    if (refusal) showToast(refusal);
    else setText('');
  }
  return (
    <form onSubmit={send}>
      <input
        aria-label="Сообщение в сеанс"
        placeholder="Сообщение в сеанс"
        autoComplete="off"
        maxLength={MOST_CHARACTERS}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <IconButton type="submit" kind="primary" icon="send" title="Отправить" />
    </form>
  );
}
