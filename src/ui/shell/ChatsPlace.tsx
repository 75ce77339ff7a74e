import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import { Icon } from '../../visuals/icons';
import { ChatPane } from '../chat/ChatPane';
import { useNavigation } from '../parts/navigation';

/** The open chat, beside the list of all. */
export function ChatsPlace() {
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const hasChat = useSession((session) => session.activeJid !== null);
  if (hasChat) return <ChatPane />;
  return isPhone ? null : <NoChat />;
}

function NoChat() {
  const isAlone = useSession(({ contacts, jid: own }) =>
    contacts.every(({ jid }) => jid === own || isCabinJid(jid)),
  );
  return (
    <div className="no-chat">
      <Icon name="satellite" size={40} />
      <h2>Orvanta</h2>
      <p>{isAlone ? 'Добавьте слева первый контакт' : 'Выберите диалог слева'}</p>
    </div>
  );
}
