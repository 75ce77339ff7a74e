import { currentAccount } from '../../chats/account';
import { distinctName } from '../../chats/chat-name';
import { shownAddress } from '../../chats/chat-names';
import { useChatPrefs } from '../../chats/chat-prefs';
import { useSession } from '../../chats/store';
import { type BareJid, readableJid } from '../../common/jid';
import './ChatName.css';

interface ChatNameProps {
  jid: BareJid;
  /** What the user calls the chat. */
  name: string;
  className?: string;
}

/**
 * The name of a chat in one line, cut where there is no room for it. The end of an address says whose
 * server it is, so that one is cut before it, and goes before what others call the person.
 */
export function ChatName({ jid, name: given, className = '' }: ChatNameProps) {
  // The list of people is the server's, and it could call anybody like somebody else. So could the user.
  const read = () => distinctName(given, jid);
  useSession(read);
  const name = useChatPrefs(read);
  const shown = shownAddress(jid, currentAccount().jid);
  if (!shown.includes('@') || !name.startsWith(shown)) {
    return (
      <span className={`chat-name ${className}`} title={name}>
        {name}
      </span>
    );
  }
  const address = readableJid(jid);
  const domainAt = address.indexOf('@') + 1;
  const introducedAs = name.slice(shown.length);
  return (
    <span className={`chat-name address ${className}`} title={name}>
      <span>{address.slice(0, domainAt)}</span>
      <span>{address.slice(domainAt)}</span>
      {introducedAs && <i>{introducedAs}</i>}
    </span>
  );
}
