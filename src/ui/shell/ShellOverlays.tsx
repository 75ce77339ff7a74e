import { chatName } from '../../chats/chat-name';
import { ContextMenu } from '../../kit/ContextMenu';
import { PromptHost } from '../../kit/PromptDialog';
import { QuestionHost } from '../../kit/QuestionDialog';
import { ContactDevicesDialog } from '../../omemo/ContactDevicesDialog';
import { chatMenuItems, muteMenuItems } from '../list/chat-menu';
import { DeleteChatDialog } from '../list/DeleteChatDialog';
import { folderMenuItems } from '../list/folder-menus';
import { ShareContactDialog } from '../list/ShareContactDialog';
import { closeOverlay, useOverlays } from '../parts/overlays';

/** The menus and dialogs about a chat, and what the page asks the user. */
export function ShellOverlays() {
  const { chatMenu, muteMenu, folderMenu, ...dialogs } = useOverlays();
  const { shareContact, contactDevices, deleteChat } = dialogs;
  return (
    <>
      {chatMenu && (
        <ContextMenu
          {...chatMenu}
          items={chatMenuItems(chatMenu.jid, chatMenu)}
          onClose={() => closeOverlay('chatMenu')}
        />
      )}
      {muteMenu && (
        <ContextMenu
          {...muteMenu}
          items={muteMenuItems(muteMenu.jid)}
          onClose={() => closeOverlay('muteMenu')}
        />
      )}
      {folderMenu && (
        <ContextMenu
          {...folderMenu}
          items={folderMenuItems(folderMenu.jid)}
          onClose={() => closeOverlay('folderMenu')}
        />
      )}
      {shareContact && (
        <ShareContactDialog {...shareContact} onClose={() => closeOverlay('shareContact')} />
      )}
      {contactDevices && (
        <ContactDevicesDialog
          {...contactDevices}
          name={chatName(contactDevices.jid)}
          onClose={() => closeOverlay('contactDevices')}
        />
      )}
      {deleteChat && (
        <DeleteChatDialog {...deleteChat} onClose={() => closeOverlay('deleteChat')} />
      )}
      <PromptHost />
      <QuestionHost />
    </>
  );
}
