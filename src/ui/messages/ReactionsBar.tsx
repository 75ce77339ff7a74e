import { useLayoutEffect, useRef, useState } from 'react';
import { personName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid, jidLocal } from '../../common/jid';
import { useEscape } from '../../kit/overlay';
import { useOutsideClick } from '../../kit/useOutsideClick';
import { useListState } from '../parts/list-state';
import { QuickEmojis } from './QuickEmojis';
import { reactTo } from './react-to';

interface ReactionsBarProps {
  message: ChatMessage;
  peerJid: BareJid;
  /** Bare JID. */
  ownJid: BareJid;
  pickerOpen: boolean;
}

/** The reactions that a message has got and, while it is open, the row to give one. */
export function ReactionsBar({ message, peerJid, ownJid, pickerOpen }: ReactionsBarProps) {
  const draw = (given: readonly Given[]) =>
    given.map(([emoji, jids]) => (
      <Reaction
        key={emoji}
        emoji={emoji}
        jids={jids}
        ownJid={ownJid}
        onClick={() => react(peerJid, message, emoji)}
      />
    ));
  const now = reactionsOf(message, (jid) => !wasEarlier(message, jid));
  const earlier = reactionsOf(message, (jid) => wasEarlier(message, jid));
  return (
    <>
      {now.length > 0 && <div className="msg-reactions">{draw(now)}</div>}
      {earlier.length > 0 && (
        <div className="msg-reactions">
          <small>до изменения:</small>
          {draw(earlier)}
        </div>
      )}
      {pickerOpen && <QuickRow message={message} peerJid={peerJid} />}
    </>
  );
}

type Given = readonly [emoji: string, jids: readonly string[]];

function reactionsOf({ reactions }: ChatMessage, isMeant: (jid: string) => boolean): Given[] {
  return Object.entries(reactions ?? {})
    .map(([emoji, jids]): Given => [emoji, jids.filter(isMeant)])
    .filter(([, jids]) => jids.length > 0);
}

/** Whether somebody has only seen what stood there before an edit. Nobody has agreed to the new words. */
function wasEarlier(message: ChatMessage, jid: string): boolean {
  const { edited = false, editId, editedAt = 0, openedAt = 0, reactedAt, reactedTo } = message;
  const seen = reactedTo?.[jid];
  if (editId && seen !== undefined) return seen !== editId;
  const at = reactedAt?.[jid] ?? Number.POSITIVE_INFINITY;
  return edited && at < Math.max(editedAt, openedAt);
}

interface ReactionProps extends Pick<ReactionsBarProps, 'ownJid'> {
  emoji: string;
  /** Whose it is. */
  jids: readonly string[];
  onClick: () => void;
}

function Reaction({ emoji, jids, ownJid, onClick }: ReactionProps) {
  const people = useSession(({ contacts }) =>
    jids
      .map((jid) => (jid === ownJid ? 'Вы' : personName(jidLocal(jid), bareJid(jid), contacts)))
      .join(', '),
  );
  return (
    <button
      type="button"
      className={jids.includes(ownJid) ? 'mine' : undefined}
      title={people}
      aria-label={`${emoji} ${jids.length}`}
      onClick={onClick}
    >
      {emoji}
      <span>{jids.length}</span>
    </button>
  );
}

function QuickRow({ message, peerJid }: Pick<ReactionsBarProps, 'message' | 'peerJid'>) {
  const rowRef = useRef<HTMLDivElement>(null);
  const [isBelow, setBelow] = useState(false);
  useEscape(close);
  useOutsideClick(rowRef, '.msg-bubble', close);
  useLayoutEffect(() => {
    const list = rowRef.current?.closest('[role=log]')?.getBoundingClientRect();
    const row = rowRef.current?.getBoundingClientRect();
    if (list && row) setBelow(row.top < list.top);
  }, []);
  return (
    <div ref={rowRef} className={isBelow ? 'msg-quick-row below' : 'msg-quick-row'}>
      <QuickEmojis
        onPick={(emoji) => react(peerJid, message, emoji)}
        onMore={(x, y) =>
          useListState.setState({ openPart: null, reactionPicker: { x, y, message } })
        }
      />
    </div>
  );
}

function react(peerJid: BareJid, { id }: ChatMessage, emoji: string): void {
  close();
  void reactTo(peerJid, id, emoji);
}

function close(): void {
  useListState.setState({ openPart: null });
}
