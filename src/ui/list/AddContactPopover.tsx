import { type FormEvent, useRef, useState } from 'react';
import { jidDomain } from '../../common/jid';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { showToast } from '../../kit/toast';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { addContact } from '../../session/roster';
import { useSession } from '../../session/store';
import { Icon } from '../../visuals/icons';
import './list-form.css';

interface AddContactPopoverProps {
  /** What the user has typed elsewhere already. */
  address?: string;
  onDone: () => void;
}

export function AddContactPopover({ address = '', onDone }: AddContactPopoverProps) {
  const [text, setText] = useState(address);
  const [isBusy, setBusy] = useState(false);
  const formRef = useRef<HTMLFormElement>(null);
  useEscape(onDone);
  useBorrowedFocus(formRef, (form) => form.querySelector('input')?.focus());

  async function submit(event: FormEvent) {
    event.preventDefault();
    setBusy(true);
    try {
      await addContact(completeAddress(text));
      onDone();
    } catch (error) {
      showToast(error instanceof Error ? error.message : error);
      setBusy(false);
    }
  }

  return (
    <form ref={formRef} className="list-form" onSubmit={submit}>
      <input
        type="text"
        inputMode="email"
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        placeholder="адрес: имя@сервер"
        aria-label="адрес: имя@сервер"
        disabled={isBusy}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <button
        type="submit"
        className="list-form-submit"
        title="Добавить"
        aria-label="Добавить"
        disabled={isBusy || !text.trim()}
      >
        <Icon name="check" size={18} />
      </button>
    </form>
  );
}

/** A bare name means somebody on the own server. */
function completeAddress(text: string): string {
  const address = text.trim();
  const { jid } = useSession.getState();
  return address.includes('@')
    ? address
    : `${address}@${jid ? jidDomain(jid) : DEFAULT_CHAT_DOMAIN}`;
}
