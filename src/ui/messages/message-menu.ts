import { messageDomId } from '../../chats/conversation';
import { fileKindOf } from '../../chats/readable-text';
import type { ChatMessage } from '../../chats/types';
import type { MenuItem } from '../../kit/ContextMenu';
import { copyPicture } from '../../kit/clipboard';
import { showPrompt } from '../../kit/prompt';
import { showError, showToast } from '../../kit/toast';
import { correctMessage } from '../../messaging/sending/message-actions';
import { createPlatform } from '../../platform/services';
import { downloadFileOf, fileUrlOf, mediaToFile } from '../media/media-files';
import { isLocalLink } from '../media/useDecryptedMedia';
import { useListState } from '../parts/list-state';
import { useReply } from '../parts/reply';
import type { ChatFacts } from './chat-facts';
import { askDeleteForAll, askDeleteForMe } from './delete-messages';
import { reactTo } from './react-to';

const LIKE = '👍';

/** What can be done with one message. */
export function messageMenuItems(message: ChatMessage, chat: ChatFacts): MenuItem[] {
  const { id, mine, mediaKind = 'text' } = message;
  // Until a file is uploaded, its link leads nowhere for others.
  const mediaUrl = isLocalLink(message.mediaUrl ?? '') ? undefined : message.mediaUrl;
  const fileKind = fileKindOf(message);
  const isFile = fileKind !== null;
  const isPicture = fileKind === 'image' && fileUrlOf(message) !== undefined;
  const marked = markedIn(message);
  const isLiked = message.reactions?.[LIKE]?.includes(chat.ownJid);
  const copyItem: MenuItem = {
    id: 'copy',
    icon: 'copy',
    label: marked ? 'Копировать выделенное' : 'Копировать',
    onClick: () =>
      void (isPicture ? copyPicture(pictureOf(message)) : copy(marked || message.body)),
  };
  if (message.retracted) return [copyItem];

  const items: (MenuItem | false | undefined)[] = [
    {
      id: 'select',
      icon: 'check',
      label: 'Выбрать',
      onClick: () => useListState.getState().startSelection(id),
    },
    {
      id: 'reply',
      icon: 'reply',
      label: 'Ответить',
      onClick: () => useReply.getState().setReply(message),
    },
    (isPicture || (!isFile && message.body !== '')) && copyItem,
    mediaUrl !== undefined && {
      id: 'copy-link',
      icon: 'globe',
      label: 'Копировать ссылку',
      onClick: () => void copy(mediaUrl),
    },
    isFile && {
      id: 'download',
      icon: 'download',
      label: 'Скачать',
      onClick: () => void downloadFileOf(message),
    },
    {
      id: 'forward',
      icon: 'forward',
      label: 'Переслать',
      onClick: () => useListState.setState({ forwarded: [message] }),
    },
    {
      id: 'react',
      icon: 'emoji',
      label: isLiked ? `Убрать реакцию ${LIKE}` : `Реакция ${LIKE}`,
      onClick: () => void reactTo(chat.jid, id, LIKE),
    },
    mine &&
      mediaKind === 'text' && {
        id: 'edit',
        icon: 'edit',
        label: 'Редактировать',
        onClick: () => editMessage(message, chat),
      },
    {
      id: 'delete-me',
      icon: 'trash',
      label: 'Удалить у меня',
      onClick: () => askDeleteForMe(chat, message),
    },
    chat.isRoom && {
      id: 'moderate',
      icon: 'trash',
      label: 'Удалить у всех в группе',
      danger: true,
      onClick: () => void askDeleteForAll(chat, message),
    },
    !chat.isRoom &&
      mine && {
        id: 'retract',
        icon: 'trash',
        label: 'Удалить у всех',
        danger: true,
        onClick: () => void askDeleteForAll(chat, message),
      },
  ];
  return items.filter((item) => Boolean(item)) as MenuItem[];
}

/** The words of this message that the user has marked. */
function markedIn(message: ChatMessage): string {
  const selection = document.getSelection();
  const row = document.getElementById(messageDomId(message));
  return row && selection?.containsNode(row, true) ? String(selection).trim() : '';
}

function pictureOf(message: ChatMessage): Promise<Blob> {
  return mediaToFile(fileUrlOf(message) ?? '', message);
}

async function copy(text: string): Promise<void> {
  const { ok } = await createPlatform().clipboard.writeText(text);
  if (!ok) showToast('Не удалось скопировать');
}

/** What can't be sent comes back with the words that were written. */
function editMessage(message: ChatMessage, chat: ChatFacts, written = message.body): void {
  const { id, body } = message;
  showPrompt({
    title: 'Изменить сообщение',
    initial: written,
    multiline: true,
    submitLabel: 'Сохранить',
    async onSubmit(text) {
      if (text === body) return;
      try {
        await correctMessage(chat.jid, id, text);
      } catch (error) {
        showError(error);
        editMessage(message, chat, text);
      }
    },
  });
}
