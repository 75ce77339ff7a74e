import { useChatPrefs } from '../../chats/chat-prefs';
import type { ChatFolder } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import type { MenuItem } from '../../kit/ContextMenu';
import { showPrompt } from '../../kit/prompt';
import { showToast } from '../../kit/toast';

/** Folders as the user sees them: in their order. */
export function orderFolders(folders: readonly ChatFolder[]): ChatFolder[] {
  return folders.toSorted((a, b) => (a.order || 0) - (b.order || 0));
}

/** Puts a chat into folders and takes it out again. */
export function folderMenuItems(jid: BareJid): MenuItem[] {
  const { folders, toggleInFolder } = useChatPrefs.getState();
  const items = orderFolders(folders).map(({ id, name, jids }): MenuItem => {
    const isInside = jids.includes(jid);
    return {
      id: `folder-${id}`,
      icon: isInside ? 'check' : 'folder-plus',
      label: name,
      onClick() {
        toggleInFolder(id, jid);
        showToast(isInside ? `Убран из папки «${name}»` : `В папке «${name}». Чипы над списком`);
      },
    };
  });
  return [
    ...items,
    { id: 'folder-new', icon: 'plus', label: 'Новая папка…', onClick: () => askNewFolder(jid) },
  ];
}

export function folderChipMenuItems(folderId: string): MenuItem[] {
  const { folders, renameFolder, deleteFolder } = useChatPrefs.getState();
  const folder = folders.find(({ id }) => id === folderId);
  return [
    {
      id: 'folder-rename',
      icon: 'edit',
      label: 'Переименовать папку',
      onClick: () =>
        showPrompt({
          title: 'Название папки',
          initial: folder?.name,
          onSubmit: (name) => renameFolder(folderId, name),
        }),
    },
    {
      id: 'folder-delete',
      icon: 'trash',
      label: 'Удалить папку (чаты останутся)',
      onClick: () => deleteFolder(folderId),
    },
  ];
}

function askNewFolder(jid: BareJid): void {
  showPrompt({
    title: 'Название папки',
    onSubmit(name) {
      const { createFolder, addToFolder } = useChatPrefs.getState();
      addToFolder(createFolder(name), jid);
      showToast(`Папка «${name}» создана, чат внутри`);
    },
  });
}
