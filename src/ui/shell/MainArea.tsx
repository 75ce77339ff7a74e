import { useSession } from '../../chats/store';
import { Icon } from '../../visuals/icons';
import { ChatPane } from '../chat/ChatPane';
import { useNavigation } from '../parts/navigation';
import { SCREENS } from './screens';

/** The screen that the navigation has chosen, or the open chat. */
export function MainArea() {
  const screen = useNavigation((navigation) => navigation.screen);
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const hasChat = useSession((session) => session.activeJid !== null);
  if (screen !== 'chats') {
    const Screen = SCREENS[screen];
    return Screen && <Screen />;
  }
  if (hasChat) return <ChatPane />;
  return isPhone ? null : <NoChat />;
}

function NoChat() {
  return (
    <div className="no-chat">
      <Icon name="satellite" size={40} />
      <h2>Orvanta</h2>
      <p>Выберите диалог слева</p>
    </div>
  );
}
