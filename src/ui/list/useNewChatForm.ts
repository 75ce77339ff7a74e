import { type FormEvent, useEffect, useRef, useState } from 'react';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { useBorrowedFocus, useEscape } from '../../kit/overlay';
import { showError } from '../../kit/toast';
import { openChat } from '../parts/chat-view';
import { useNavigation } from '../parts/navigation';

interface NewChatForm {
  /** Answers the JID of the new chat. */
  make: () => Promise<BareJid>;
  onDone: () => void;
}

/** What the small forms above the list have in common: each makes a chat and leads into it. */
export function useNewChatForm({ make, onDone }: NewChatForm) {
  const formRef = useRef<HTMLFormElement>(null);
  const [isBusy, setBusy] = useState(false);
  useEscape(onDone);
  useBorrowedFocus(formRef, focusField);
  // The field has lost the focus while it was disabled, and a failure leaves something to mend.
  useEffect(() => {
    if (!isBusy && document.activeElement === document.body) focusField(formRef.current);
  }, [isBusy]);

  async function onSubmit(event: FormEvent) {
    event.preventDefault();
    const start = whereabouts();
    setBusy(true);
    try {
      const jid = await make();
      if (!formRef.current) return;
      onDone();
      // Whoever is in another chat by now may be writing there.
      if (whereabouts() === start) openChat(jid);
    } catch (error) {
      showError(error);
      setBusy(false);
    }
  }

  return { formRef, isBusy, onSubmit };
}

function focusField(form: HTMLElement | null): void {
  form?.querySelector('input')?.focus();
}

function whereabouts(): string {
  return `${useNavigation.getState().screen} ${useSession.getState().activeJid}`;
}
