import { useSession } from '../../chats/store';
import { shownListWidth, useNavigation } from '../parts/navigation';

/** Tells the style sheets what goes on, through marks on the page's root and body. */
export function keepRootMarks(): () => void {
  const { dataset, style } = document.documentElement;
  const { classList } = document.body;

  function mark(): void {
    const { contacts, conn, activeJid } = useSession.getState();
    const navigation = useNavigation.getState();
    const isTyping = contacts.some(({ chatState }) => chatState === 'composing');
    set('rooms', flag(navigation.screen === 'rooms'));
    set('composing', flag(isTyping));
    set('unread', flag(contacts.some(({ unread }) => unread)));
    set('conn', conn);
    style.setProperty('--chat-list-w', `${shownListWidth(navigation)}px`);
    classList.toggle('mobile-chat-open', activeJid !== null);
  }

  /** Writing the same value again would restyle the whole page for every message. */
  function set(name: string, value: string): void {
    if (dataset[name] !== value) dataset[name] = value;
  }

  mark();
  const stops = [useSession.subscribe(mark), useNavigation.subscribe(mark)];
  return () => {
    for (const stop of stops) stop();
    classList.remove('mobile-chat-open');
  };
}

function flag(isOn: boolean): string {
  return isOn ? '1' : '';
}
