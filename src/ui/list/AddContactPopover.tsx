import { type FormEvent, useRef, useState } from 'react';
import { jidDomain } from '../../common/jid';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { showToast } from '../../kit/toast';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { addContact } from '../../session/roster';
import { useSession } from '../../session/store';
import { Icon } from '../../visuals/icons';
import './list-form.css';

/** What people do wrong most often, in words instead of the server's codes. */
const REASONS: ReadonlyMap<string, string> = new Map([
  ['bad-request', 'Таких адресов не бывает. Адрес пишется так: имя@сервер'],
  ['not-allowed', 'Себя добавить нельзя: для заметок есть «Избранное»'],
  ['Not connected', 'Нет связи'],
]);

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
      const reason = error instanceof Error ? error.message : String(error);
      showToast(REASONS.get(reason) ?? reason);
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
