import { findContact } from '../../session/contact-list';
import { useSession } from '../../session/store';

/** The open chat. */
export function ChatPane() {
  const name = useSession(
    ({ contacts, activeJid }) => activeJid && findContact(contacts, activeJid)?.name,
  );
  return <h1>{name}</h1>;
}
