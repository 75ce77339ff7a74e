import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { currentAccount } from '../../chats/account';
import { useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { messagesIn } from '../../chats/conversation';
import { withoutHiddenMessages } from '../../chats/hidden-bodies';
import { firstAfter } from '../../chats/message-order';
import { useSession } from '../../chats/store';
import type { Contact } from '../../chats/types';
import { retryChatMessage } from '../../messaging/sending/send';
import { Composer } from '../composer/Composer';
import { DropHint } from '../composer/DropHint';
import { stageFiles } from '../composer/stage-files';
import { isSeen } from '../composer/staged';
import { useFileDrop } from '../composer/useFileDrop';
import { useChatFacts } from '../messages/chat-facts';
import { MessageList } from '../messages/MessageList';
import { SendErrorBar } from '../messages/SendErrorBar';
import { matchesSearch } from '../messages/text-parts';
import { useChatView } from '../parts/chat-view';
import { ChatHeader } from './ChatHeader';
import { ChatSearchBar } from './ChatSearchBar';
import { DeviceNotice } from './DeviceNotice';
import { RoomMembersPanel } from './RoomMembersPanel';
import { RoomNotice } from './RoomNotice';
import { SendModeDialog } from './SendModeDialog';
import { useWallpaper } from './useWallpaper';
import { WaitingNotice } from './WaitingNotice';
import './ChatPane.css';

/** The open chat. */
export function ChatPane() {
  const contact = useSession(
    ({ contacts, activeJid }) => (activeJid && findContact(contacts, activeJid)) || null,
  );
  return contact && <OpenChat key={contact.jid} contact={contact} />;
}

function OpenChat({ contact }: { contact: Contact }) {
  const { jid, mamLoaded = false, mamComplete = false } = contact;
  const ownJid = useSession(() => currentAccount().jid);
  const title = useChatPrefs((prefs) => prefs.displayName(contact, ownJid));
  const chat = useChatFacts(contact, title);
  // Of messages that come faster than they can be drawn, the list shows many at once.
  const all = useDeferredValue(useSession((session) => messagesIn(session, jid)));
  const messages = useMemo(() => withoutHiddenMessages(all), [all]);
  const openings = useChatView((view) => view.openings);
  const isMembersOpen = useChatView((view) => view.isMembersOpen);
  const isSearchOpen = useChatView((view) => view.isSearchOpen);
  const shownHit = useChatView((view) => view.hit);
  const typedQuery = useChatView((view) => view.query);
  const query = useDeferredValue(typedQuery);
  const hits = useMemo(
    () => (query.trim() ? messages.filter((message) => matchesSearch(message, query)) : []),
    [messages, query],
  );
  // Who searches mostly means something recent.
  const hitIndex = shownHit ? Math.max(0, firstAfter(hits, shownHit) - 1) : hits.length - 1;
  const hit = hits[hitIndex];
  // An older page brings hits of its own, and must not lead away from the one that is being read.
  useEffect(() => {
    if (hit && query === typedQuery) useChatView.getState().setHit(hit);
  }, [hit, query, typedQuery]);
  /** Dropped ones that could be made smaller, until the user says whether they should be. */
  const [dropped, setDropped] = useState<readonly File[]>([]);
  const { isOver, dropEvents } = useFileDrop((files) =>
    files.some(isSeen) ? setDropped(files) : stageFiles(jid, files),
  );
  return (
    <section className="chat-pane" style={useWallpaper(jid)} {...dropEvents}>
      <ChatHeader contact={contact} title={title} />
      {isSearchOpen && <ChatSearchBar hits={hits} current={hitIndex} />}
      <SendErrorBar
        peerJid={jid}
        onRetry={(messageId) => messageId && void retryChatMessage(messageId, jid)}
      />
      <div className="chat-notices">
        {isRoom(contact) && <RoomNotice room={contact} />}
        <DeviceNotice contact={contact} />
        <WaitingNotice chat={jid} />
      </div>
      <MessageList
        key={openings}
        chat={chat}
        messages={messages}
        isArchiveLoaded={mamLoaded}
        isArchiveComplete={mamComplete}
        query={query}
        activeHit={hit?.id ?? null}
      />
      <Composer to={jid} />
      {isMembersOpen && isRoom(contact) && <RoomMembersPanel room={contact} />}
      {isOver && <DropHint text="Отпустите файлы, чтобы отправить" />}
      {dropped.length > 0 && (
        <SendModeDialog chat={jid} files={dropped} onClose={() => setDropped([])} />
      )}
    </section>
  );
}
