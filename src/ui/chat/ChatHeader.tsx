import { visitCabin } from '../../cabins/ui/visit-cabin';
import { GroupCallButton } from '../../calls/group/ui/GroupCallButton';
import { CallHeaderButtons } from '../../calls/ui/CallHeaderButtons';
import { isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { devicesOf, liveRoom, useLive } from '../../chats/live-rooms';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { type BareJid, readableJid } from '../../common/jid';
import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { IconButton } from '../../kit/IconButton';
import { useMenuButton } from '../../kit/menu-button';
import { GeoMiniMapButton } from '../../location/ui/GeoMiniMapButton';
import { useSettings } from '../../platform/settings';
import { Icon } from '../../visuals/icons';
import { requestComposerAttach } from '../composer/AttachButton';
import { chatMenuItems } from '../list/chat-menu';
import { ChatAvatar } from '../parts/ChatAvatar';
import { ChatName } from '../parts/ChatName';
import { useChatView } from '../parts/chat-view';
import { connectionHint } from '../parts/connection-hint';
import { isListAway, useNavigation } from '../parts/navigation';
import { toggleHeaderLock } from './header-lock';
import { refreshMembers } from './RoomMembersPanel';
import { countPeople } from './room-people';
import './ChatHeader.css';

const MENU_WIDTH = 240;
const NARROW_PX = 820;

interface ChatHeaderProps {
  contact: Contact;
  title: string;
}

/** Who the open chat is with, and what can be done in it. */
export function ChatHeader({ contact, title }: ChatHeaderProps) {
  const { jid } = contact;
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const isSaved = useSession((session) => jid === session.jid);
  const isLocked = useSettings((settings) => settings.omemoEnabled);
  const isMembersOpen = useChatView((view) => view.isMembersOpen);
  const isSearchOpen = useChatView((view) => view.isSearchOpen);
  const { openSearch, closeSearch } = useChatView.getState();
  const { menu, closeMenu, buttonEvents } = useMenuButton(({ right, bottom }) => ({
    x: Math.max(8, right - MENU_WIDTH),
    y: bottom + 4,
  }));

  return (
    <header className="chat-header">
      <ChatHeaderTitle contact={contact} title={title} isSaved={isSaved} />
      <div className="chat-header-actions">
        {!isSaved && <GeoMiniMapButton peer={jid} />}
        {!isSaved && !isRoom(contact) && <CallHeaderButtons peerJid={jid} />}
        {isCabinJid(jid) && (
          <IconButton icon="room" title="В каюту" onClick={() => void visitCabin(jid)} />
        )}
        {contact.kind === 'group' && !isCabinJid(jid) && <GroupCallButton room={jid} />}
        {!isPhone && !isSaved && (
          <IconButton
            icon={isLocked ? 'lock' : 'unlock'}
            title={
              isLocked
                ? 'Сквозное шифрование всегда включено'
                : 'OMEMO выключен – клик включить шифрование'
            }
            aria-pressed={isLocked}
            onClick={() => void toggleHeaderLock()}
          />
        )}
        {!isPhone && isRoom(contact) && (
          <IconButton
            icon="members"
            title="Участники"
            aria-pressed={isMembersOpen}
            onClick={() => toggleMembers(jid)}
          />
        )}
        {!isPhone && (
          <IconButton
            icon="search"
            title="Поиск по сообщениям"
            aria-pressed={isSearchOpen}
            onClick={isSearchOpen ? closeSearch : openSearch}
          />
        )}
        {isPhone && (
          <IconButton icon="attach" title="Прикрепить файл" onClick={requestComposerAttach} />
        )}
        <IconButton icon="more" title="Ещё" aria-pressed={menu !== null} {...buttonEvents} />
      </div>
      {menu && (
        <ContextMenu
          {...menu}
          items={[
            ...(isPhone ? phoneItems(contact, isSaved, isLocked) : []),
            ...chatMenuItems(jid, menu),
          ]}
          onClose={closeMenu}
        />
      )}
    </header>
  );
}

function ChatHeaderTitle({ contact, title, isSaved }: ChatHeaderProps & { isSaved: boolean }) {
  const { jid, kind, chatState } = contact;
  const hasBack = useNavigation(
    (state) => state.isPhone || state.windowWidth <= NARROW_PX || isListAway(state, true),
  );
  // Who is here nobody knows without a connection, and a phone shows nothing else of it.
  const offlineHint = useSession(({ conn }) => (isSaved ? null : connectionHint(conn)));
  const status = useLive(() => statusOf(contact, title, isSaved));
  const isTyping = !isSaved && !isRoom(contact) && !offlineHint && chatState === 'composing';
  return (
    <div className="chat-header-title">
      {hasBack && (
        <IconButton
          icon="arrow-left"
          title="Назад к списку"
          onClick={() => useSession.getState().setActive(null)}
        />
      )}
      <ChatAvatar jid={jid} name={title} isSaved={isSaved} size={38} />
      <div className="chat-header-names">
        <h1>
          {isRoom(contact) && <Icon name={kind === 'channel' ? 'channel' : 'members'} size={15} />}
          <ChatName jid={jid} name={title} />
        </h1>
        <p title={readableJid(jid)} className={isTyping ? 'live' : undefined}>
          {offlineHint ?? status}
        </p>
      </div>
    </div>
  );
}

function statusOf(contact: Contact, title: string, isSaved: boolean): string {
  const { jid, subject, chatState, isAsked } = contact;
  if (isSaved) return 'Заметки для себя';
  // A room's subject is mostly its name, which stands above already. Else it is what somebody says.
  if (isRoom(contact)) {
    const count = `${countPeople(contact, liveRoom(jid).occupants)} в группе`;
    return subject && subject !== title ? `${count} · «${subject}»` : count;
  }
  if (chatState === 'composing') return 'печатает…';
  // Who hasn't accepted the account doesn't tell it whether they are there.
  if (devicesOf(jid).length === 0) return isAsked ? 'запрос ещё не принят' : 'не в сети';
  return chatState === 'paused' ? 'набирал текст' : 'в сети';
}

function toggleMembers(room: BareJid, isOpen?: boolean): void {
  useChatView.getState().toggleMembers(isOpen);
  if (useChatView.getState().isMembersOpen) refreshMembers(room);
}

/** What the buttons of the desktop's header do. */
function phoneItems(contact: Contact, isSaved: boolean, isLocked: boolean): MenuItem[] {
  const items: (MenuItem | false)[] = [
    // There is no way to turn it off.
    !isSaved &&
      !isLocked && {
        id: 'lock',
        icon: 'lock',
        label: 'Включить шифрование',
        onClick: () => void toggleHeaderLock(),
      },
    {
      id: 'search',
      icon: 'search',
      label: 'Поиск в чате',
      onClick: () => useChatView.getState().openSearch(),
    },
    isRoom(contact) && {
      id: 'members',
      icon: 'members',
      label: 'Участники',
      onClick: () => toggleMembers(contact.jid, true),
    },
  ];
  return items.filter((item) => item !== false);
}
