import { type KeyboardEvent, useId, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { findFocusable, nextEnabledIndex } from './menu-keys';
import { useBorrowedFocus, useEscape } from './overlay';
import { closePrompt, type PromptRequest, usePrompt } from './prompt';
import './PromptDialog.css';

const TEXT_LINES = 5;

/** Draws the page's one text prompt while somebody asks. The shell mounts it once. */
export function PromptHost() {
  const { request, number } = usePrompt();
  return request && <PromptDialog key={number} {...request} onClose={closePrompt} />;
}

function PromptDialog(props: PromptRequest & { onClose: () => void }) {
  const { title, initial = '', placeholder = '', submitLabel = 'OK', onSubmit, onClose } = props;
  const isMultiline = props.multiline === true;
  const [text, setText] = useState(initial);
  const cardRef = useRef<HTMLFormElement>(null);
  const titleId = useId();
  useEscape(onClose);
  useBorrowedFocus(cardRef, selectField);

  function submit() {
    const trimmed = text.trim();
    if (!trimmed) return;
    // Closing first leaves the slot free for a prompt that the answer opens.
    onClose();
    onSubmit(trimmed);
  }

  function handleKey(event: KeyboardEvent<HTMLElement>) {
    if (event.key === 'Tab') {
      event.preventDefault();
      const stops = findFocusable(event.currentTarget);
      const current = stops.indexOf(document.activeElement as HTMLElement);
      const move = event.shiftKey ? 'ArrowUp' : 'ArrowDown';
      stops[
        nextEnabledIndex(
          stops.map(() => true),
          current,
          move,
        )
      ]?.focus();
    } else if (isMultiline && event.key === 'Enter' && (event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      submit();
    }
  }

  const field = {
    className: 'prompt-field',
    value: text,
    placeholder,
    'aria-labelledby': titleId,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
  };
  return createPortal(
    <div className="prompt">
      <button
        type="button"
        tabIndex={-1}
        className="prompt-backdrop"
        aria-label="Отмена"
        onClick={onClose}
      />
      <form
        ref={cardRef}
        className={isMultiline ? 'prompt-card wide' : 'prompt-card'}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        onKeyDown={handleKey}
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <h2 id={titleId} className="prompt-title">
          {title}
        </h2>
        {isMultiline ? <textarea rows={TEXT_LINES} {...field} /> : <input type="text" {...field} />}
        <div className="prompt-actions">
          <button type="button" className="prompt-button" onClick={onClose}>
            Отмена
          </button>
          <button type="submit" className="prompt-button primary" disabled={!text.trim()}>
            {submitLabel}
          </button>
        </div>
      </form>
    </div>,
    document.body,
  );
}

function selectField(card: HTMLElement) {
  const field = card.querySelector<HTMLInputElement | HTMLTextAreaElement>('.prompt-field');
  field?.focus();
  field?.select();
}
