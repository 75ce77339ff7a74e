import { type KeyboardEvent, useState } from 'react';
import { Button } from './Button';
import { ModalCard } from './ModalCard';
import { closePrompt, type PromptRequest, usePrompt } from './prompt';
import { askFirst } from './question';
import { TextArea, TextField } from './TextField';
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

  function submit() {
    const trimmed = text.trim();
    if (!trimmed) return;
    // Closing first leaves the slot free for a prompt that the answer opens.
    onClose();
    onSubmit(trimmed);
  }

  /** A long text isn't lost by a key or a press that goes astray. */
  async function leave() {
    const isLost = isMultiline && text !== initial;
    if (!isLost || (await askFirst('Закрыть и не сохранять изменения?', 'Закрыть'))) onClose();
  }

  function handleKey(event: KeyboardEvent) {
    if (!isMultiline || event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    submit();
  }

  const field = {
    value: text,
    placeholder,
    'aria-label': title,
    'data-first-focus': true,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
  };
  return (
    <ModalCard label={title} className={isMultiline ? 'prompt wide' : 'prompt'} onClose={leave}>
      <h2>{title}</h2>
      <form
        onKeyDown={handleKey}
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        {isMultiline ? <TextArea rows={TEXT_LINES} {...field} /> : <TextField {...field} />}
        <div className="modal-actions">
          <Button onClick={onClose}>Отмена</Button>
          <Button type="submit" kind="primary" disabled={!text.trim()}>
            {submitLabel}
          </Button>
        </div>
      </form>
    </ModalCard>
  );
}
