import { useState } from 'react';
import { create, useStore } from 'zustand';
import { perAccount } from '../../chats/account';
import { Button } from '../../kit/Button';
import { TextField } from '../../kit/TextField';
import { openSettings, useSettings } from '../../platform/settings';
import { useBindingOffered } from '../relay/relay';
import { type HelpTarget, type HelpTopic, helpTopicsFor } from './knowledge';
import { type HelpAnswer, jokeLine, matchHelpAnswer } from './match';
import { closeAssistant, speakAssistant } from './voice';

const MAX_QUESTION = 300;

/** Stays while the panel is closed, but nobody else sees what was asked. */
const conversation = perAccount(() =>
  create(() => ({ answer: null as HelpAnswer | null, counter: 0 })),
);

export interface AskTabProps {
  /** Help leads only to what its reader has here. */
  isThere: (target: HelpTarget) => boolean;
}

export function AskTab({ isThere }: AskTabProps) {
  const { answer, counter } = useStore(conversation());
  const [question, setQuestion] = useState('');
  const orv = useSettings((settings) => settings.orv);
  const topics = helpTopicsFor(useBindingOffered()).filter(({ target }) => isThere(target));
  const hasRooms = isThere({ kind: 'screen', screen: 'rooms' });

  function say(next: HelpAnswer | null): void {
    if (!next) return;
    conversation().setState({ answer: next, counter: counter + 1 });
    void speakAssistant(orv, 'reply');
  }
  function explain(topic: HelpTopic): void {
    const joke = topic.factual ? undefined : jokeLine(orv.humor, counter);
    say({ text: topic.answer, topic, ...(joke && { aside: joke }) });
  }
  function ask(): void {
    say(matchHelpAnswer(question, { humor: orv.humor, counter, topics }));
    setQuestion('');
  }

  return (
    <>
      <div aria-live="polite">
        {answer && (
          <div key={counter} ref={bringIntoView} className="assistant-answer">
            <p>{answer.text}</p>
            {answer.aside && (
              <p>
                <i>{answer.aside}</i>
              </p>
            )}
            {answer.topic && isThere(answer.topic.target) && <OpenTopic topic={answer.topic} />}
          </div>
        )}
      </div>
      <div className="assistant-topics">
        {topics.map((topic) => (
          <Button key={topic.id} onClick={() => explain(topic)}>
            {topic.title}
          </Button>
        ))}
      </div>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          ask();
        }}
      >
        <TextField
          aria-label="Вопрос ОРВ"
          placeholder={`Например: ${hasRooms ? 'как войти в каюту?' : 'где мои заметки?'}`}
          maxLength={MAX_QUESTION}
          autoComplete="off"
          value={question}
          onChange={({ target }) => setQuestion(target.value)}
        />
        <Button type="submit" kind="primary" aria-label="Спросить" disabled={!question.trim()}>
          ↑
        </Button>
      </form>
    </>
  );
}

/** In a low window the topics alone fill the panel. */
function bringIntoView(answer: HTMLElement | null): void {
  answer?.scrollIntoView({ block: 'nearest' });
}

function OpenTopic({ topic }: { topic: HelpTopic }) {
  function open(): void {
    openHelpTarget(topic.target);
    closeAssistant();
  }
  return <Button onClick={open}>Открыть: {topic.title} →</Button>;
}

function openHelpTarget(target: HelpTarget): void {
  if (target.kind === 'settings') {
    openSettings(target.section);
  } else {
    window.dispatchEvent(new CustomEvent('orvanta-open-screen', { detail: target.screen }));
  }
}
