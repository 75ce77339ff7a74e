import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { ModalCard } from './ModalCard';
import { closePrompt, type PromptRequest, usePrompt } from './prompt';
import './PromptDialog.css';

const TEXT_LINES = 5;

/** Draws the page's one text prompt while somebody asks. The shell mounts it once. */
export function PromptHost() {
  const { request, number } = usePrompt();
  return request && <PromptDialog key={number} {...request} />;
}

function PromptDialog(request: PromptRequest) {
  const { title, initial = '', placeholder, multiline, submitLabel = 'OK', onSubmit } = request;
  const [text, setText] = useState(initial);
  const fieldRef = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  // The card has focused the field by now; typing replaces what it held.
  useLayoutEffect(() => fieldRef.current?.select(), []);

  function submit() {
    const trimmed = text.trim();
    if (!trimmed) return;
    // Closing first leaves the slot free for a prompt that the answer opens.
    closePrompt();
    onSubmit(trimmed);
  }

  function submitLongText(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    submit();
  }

  const field = {
    ref: fieldRef,
    'data-first-focus': true,
    className: 'prompt-field',
    'aria-label': title,
    placeholder,
    value: text,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
  };
  return (
    <ModalCard label={title} className={multiline ? 'prompt wide' : 'prompt'} onClose={closePrompt}>
      <h2>{title}</h2>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        {multiline ? (
          <textarea rows={TEXT_LINES} {...field} onKeyDown={submitLongText} />
        ) : (
          <input type="text" {...field} />
        )}
        <div className="modal-actions">
          <button type="button" className="modal-button" onClick={closePrompt}>
            Отмена
          </button>
          <button type="submit" className="modal-button primary" disabled={!text.trim()}>
            {submitLabel}
          </button>
        </div>
      </form>
    </ModalCard>
  );
}
