import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/Button';
import { TextField } from '../../kit/TextField';
import './FieldForm.css';

interface FieldFormProps {
  label: string;
  /** Stands above the field where nothing else says what it is for. */
  hasCaption?: boolean;
  action: string;
  initial?: string;
  placeholder?: string;
  maxLength?: number;
  /** Each text is a new thing: it can't be empty, and the field is free for the next one. */
  isNew?: boolean;
  /** Hides what is typed; what the browser may fill in. */
  password?: 'off' | 'new-password';
  disabled?: boolean;
  /** Answers whether it went well. */
  onSubmit: (text: string) => Promise<boolean>;
  /** Stands before the button. */
  children?: ReactNode;
}

/** One field with its button. */
export function FieldForm(props: FieldFormProps) {
  const { label, hasCaption, action, initial = '', isNew, password, disabled, onSubmit } = props;
  const [text, setText] = useState(initial);
  const isEmpty = (password ? text : text.trim()) === '';
  return (
    <form
      className="rooms-form"
      onSubmit={async (event) => {
        event.preventDefault();
        if (isNew && isEmpty) return;
        if ((await onSubmit(text)) && isNew) setText('');
      }}
    >
      <TextField
        caption={hasCaption ? label : undefined}
        aria-label={label}
        data-first-focus
        type={password ? 'password' : 'text'}
        autoComplete={password ?? 'off'}
        placeholder={props.placeholder}
        maxLength={props.maxLength}
        disabled={disabled}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      {props.children}
      <Button
        type="submit"
        kind={text === initial ? 'plain' : 'primary'}
        disabled={disabled || (isNew && isEmpty)}
      >
        {action}
      </Button>
    </form>
  );
}
