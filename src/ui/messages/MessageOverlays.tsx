import { useEffect } from 'react';
import { ContextMenu } from '../../kit/ContextMenu';
import { ChatPicker } from '../list/ChatPicker';
import { Lightbox } from '../media/Lightbox';
import { ProcessTraceDialog } from '../media/ProcessTraceDialog';
import { focusComposerWhenFree } from '../parts/focus';
import { useListState } from '../parts/list-state';
import { NoteTheatre } from '../video-notes/NoteTheatre';
import type { ChatFacts } from './chat-facts';
import { forwardMessages } from './forward';
import { messageMenuItems } from './message-menu';
import { QuickEmojis } from './QuickEmojis';
import { ReactionPicker } from './ReactionPicker';
import { reactTo } from './react-to';

/** What opens over the list about one of its messages. */
export function MessageOverlays({ chat }: { chat: ChatFacts }) {
  const { messageMenu, forwarded, reactionPicker, picture, theatreNote, traceId } = useListState();
  const closeMenu = () => useListState.setState({ messageMenu: null });
  const isOpen = Boolean(
    messageMenu || forwarded || reactionPicker || picture || theatreNote || traceId,
  );
  useEffect(() => (isOpen ? focusComposerWhenFree : undefined), [isOpen]);
  return (
    <>
      {messageMenu && (
        <ContextMenu
          x={messageMenu.x}
          y={messageMenu.y}
          items={messageMenuItems(messageMenu.message, chat)}
          header={
            !messageMenu.message.retracted && (
              <QuickEmojis
                onPick={(emoji) => {
                  closeMenu();
                  void reactTo(chat.jid, messageMenu.message.id, emoji);
                }}
                onMore={(x, y) => {
                  closeMenu();
                  const { message } = messageMenu;
                  useListState.setState({ reactionPicker: { x, y, message } });
                }}
              />
            )
          }
          onClose={closeMenu}
        />
      )}
      {forwarded && (
        <ChatPicker
          title="Переслать"
          excludeJid={chat.jid}
          isOffered={() => true}
          onPick={(target) => {
            useListState.setState({ forwarded: null });
            void forwardMessages(target, forwarded);
          }}
          onClose={() => useListState.setState({ forwarded: null })}
        />
      )}
      {reactionPicker && (
        <ReactionPicker
          x={reactionPicker.x}
          y={reactionPicker.y}
          onPick={(emoji) => void reactTo(chat.jid, reactionPicker.message.id, emoji)}
          onClose={() => useListState.setState({ reactionPicker: null })}
        />
      )}
      {picture && (
        <Lightbox
          src={picture.src}
          alt={picture.name}
          onClose={() => useListState.setState({ picture: null })}
        />
      )}
      {theatreNote && (
        <NoteTheatre
          id={theatreNote}
          onClose={() => useListState.setState({ theatreNote: null })}
        />
      )}
      {traceId && (
        <ProcessTraceDialog
          traceId={traceId}
          onClose={() => useListState.setState({ traceId: null })}
        />
      )}
    </>
  );
}
