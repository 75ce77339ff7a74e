import { useState } from 'react';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid, jidDomain } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { TextField } from '../../kit/TextField';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { addContact } from '../../session/roster';
import { useNewChatForm } from './useNewChatForm';
import './list-form.css';

interface AddContactPopoverProps {
  /** What the user has typed elsewhere already. */
  address?: string;
  onDone: () => void;
}

/** Adds a person and opens the chat with them. */
export function AddContactPopover({ address = '', onDone }: AddContactPopoverProps) {
  const [text, setText] = useState(address);
  const { formRef, isBusy, onSubmit } = useNewChatForm({
    async make() {
      const jid = completeAddress(text);
      await addContact(jid);
      return jid;
    },
    onDone,
  });

  return (
    <form ref={formRef} className="list-form" onSubmit={onSubmit}>
      <TextField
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
      <IconButton
        type="submit"
        title="Добавить"
        icon="check"
        kind="primary"
        disabled={isBusy || !text.trim()}
      />
    </form>
  );
}

/** A bare name means somebody on the own server. */
function completeAddress(text: string): BareJid {
  // Phones put blanks behind the words that they suggest, and the server takes them for the domain.
  const address = text.trim().replace(/\s*@.*/, (domain) => domain.replace(/\s/g, ''));
  const { jid } = useSession.getState();
  const domain = jid ? jidDomain(jid) : DEFAULT_CHAT_DOMAIN;
  return bareJid(address.includes('@') ? address : `${address}@${domain}`);
}
