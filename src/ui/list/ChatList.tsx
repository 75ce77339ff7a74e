import { type KeyboardEvent, useDeferredValue, useEffect, useMemo, useState } from 'react';
import { useChatPrefs } from '../../chats/chat-prefs';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { ChatFilter, Contact } from '../../chats/types';
import { Button } from '../../kit/Button';
import { registerBackHandler } from '../../kit/back-stack';
import { kickReconnect } from '../../session/connection';
import { connectionHint } from '../parts/connection-hint';
import { chatTimeLabel } from '../parts/date-labels';
import { useNavigation } from '../parts/navigation';
import { useMinute } from '../parts/useMinute';
import { AddContactPopover } from './AddContactPopover';
import { ChatListSkeleton } from './ChatListSkeleton';
import { ChatRow } from './ChatRow';
import { CreateRoomPopover } from './CreateRoomPopover';
import { EmptyList } from './EmptyList';
import { FolderChips } from './FolderChips';
import { ListResizer } from './ListResizer';
import { ListTools } from './ListTools';
import { MessageHits } from './MessageHits';
import { SubRequests } from './SubRequests';
import { isMessageQuery } from './search-messages';
import { usePull } from './usePull';
import './ChatList.css';

export type OpenForm = { name: 'addContact'; address?: string } | { name: 'createRoom' };

/** The column with all chats: search, folders, archive, and the ways to new people. */
export function ChatList() {
  const [query, setQuery] = useState('');
  const [isArchive, setArchive] = useState(false);
  const [folderId, setFolderId] = useState<string | null>(null);
  const [form, setForm] = useState<OpenForm | null>(null);
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const folders = useChatPrefs((prefs) => prefs.folders);
  const isFolder = !isArchive && folders.some(({ id }) => id === folderId);
  const filter = useMemo<ChatFilter>(() => {
    if (isArchive) return { type: 'archive' };
    return isFolder && folderId ? { type: 'folder', folderId } : { type: 'all' };
  }, [isArchive, isFolder, folderId]);
  const { isPulling, ...pull } = usePull(() => kickReconnect('pull'));
  const closeForm = () => setForm(null);
  const isSearching = query !== '';
  useEffect(() => {
    if (!isSearching && !isArchive) return;
    return registerBackHandler(() => {
      // Whatever else is on the screen lies over the list.
      const isInFront =
        useNavigation.getState().screen === 'chats' && !useSession.getState().activeJid;
      if (!isInFront) return false;
      if (isSearching) setQuery('');
      else setArchive(false);
      return true;
    });
  }, [isSearching, isArchive]);

  return (
    <section className="chat-list" aria-label="Чаты" onKeyDown={walkList}>
      <ConnectionHint />
      <ListTools
        query={query}
        onQuery={setQuery}
        onArchive={() => {
          setArchive(true);
          closeForm();
        }}
        onForm={setForm}
      />
      {isArchive && (
        <div className="chat-list-archive">
          <h2>Архив</h2>
          <Button onClick={() => setArchive(false)}>Выход</Button>
        </div>
      )}
      {!isArchive && folders.length > 0 && (
        <FolderChips selected={isFolder ? folderId : null} onSelect={setFolderId} />
      )}
      {form?.name === 'addContact' && (
        <AddContactPopover address={form.address} onDone={closeForm} />
      )}
      {form?.name === 'createRoom' && <CreateRoomPopover onDone={closeForm} />}
      <div className={isPulling ? 'chat-list-rows pulling' : 'chat-list-rows'} {...pull}>
        {isPulling && <div className="chat-list-pull">Обновление…</div>}
        <SubRequests />
        <Chats filter={filter} query={query} onForm={setForm} />
        {isMessageQuery(query) && <MessageHits query={query} />}
      </div>
      {!isPhone && <ListResizer />}
    </section>
  );
}

interface ChatsProps {
  filter: ChatFilter;
  query: string;
  onForm: (form: OpenForm) => void;
}

function Chats({ filter, query, onForm }: ChatsProps) {
  const contacts = useSession((session) => session.contacts);
  const ownJid = useSession((session) => session.jid);
  const activeJid = useSession((session) => session.activeJid && session.activeJid);
  const isConnecting = useSession(({ conn }) => conn === 'connecting' || conn === 'reconnecting');
  const byJid = useChatPrefs((prefs) => prefs.byJid);
  const folders = useChatPrefs((prefs) => prefs.folders);
  // Labels such as "вчера" and mutes that run out change without anybody's doing.
  const now = useMinute();
  const shownQuery = useDeferredValue(query);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the store reads both by itself
  const chats = useMemo(() => {
    const { filterContacts } = useChatPrefs.getState();
    const options = { q: shownQuery, meBare: ownJid };
    return filterContacts(contacts, filter, options).filter(({ jid }) => !isCabinJid(jid));
  }, [contacts, filter, shownQuery, ownJid, byJid, folders]);

  const { displayName, isPinned, isMuted } = useChatPrefs.getState();
  const hasQuery = shownQuery.trim() !== '';
  const isOwn = ({ jid }: Contact) => jid === ownJid;
  const isLoading = !hasQuery && chats.length <= 1 && isConnecting;
  // The notes to oneself are no company.
  const isAlone = !hasQuery && filter.type === 'all' && chats.every(isOwn);
  const isOpen = ({ jid }: Contact) => jid === activeJid;
  const tabStop = chats.find(isOpen) ?? chats[0];
  return (
    <>
      {chats.map((contact) => (
        <ChatRow
          key={contact.jid}
          contact={contact}
          name={displayName(contact, ownJid)}
          time={chatTimeLabel(contact.lastTs, now)}
          isActive={isOpen(contact)}
          isSaved={isOwn(contact)}
          isPinned={isPinned(contact.jid, contact.kind)}
          isMuted={isMuted(contact.jid)}
          isTabStop={contact === tabStop}
        />
      ))}
      {isLoading && <ChatListSkeleton />}
      {!isLoading && (chats.length === 0 || isAlone) && (
        <EmptyList query={shownQuery} canInvite={filter.type === 'all'} onForm={onForm} />
      )}
    </>
  );
}

function ConnectionHint() {
  const conn = useSession((session) => session.conn);
  const hint = connectionHint(conn);
  return (
    hint && (
      <div className={`chat-list-hint ${conn}`} role="status">
        {hint}
      </div>
    )
  );
}

/** The arrow keys lead from the search through chats and found messages. */
function walkList(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const stops = event.currentTarget.querySelectorAll<HTMLElement>(
    '.list-tools-search input, .chat-row, .message-hits button',
  );
  const current = [...stops].indexOf(document.activeElement as HTMLElement);
  if (!step || current < 0) return;
  event.preventDefault();
  stops[current + step]?.focus();
}
