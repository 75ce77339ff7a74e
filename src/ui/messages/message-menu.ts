import { fileKindOf } from '../../chats/readable-text';
import type { ChatMessage } from '../../chats/types';
import type { MenuItem } from '../../kit/ContextMenu';
import { showPrompt } from '../../kit/prompt';
import { showError, showToast } from '../../kit/toast';
import { correctMessage } from '../../messaging/sending/message-actions';
import { createPlatform } from '../../platform/services';
import { downloadFileOf } from '../media/media-files';
import { isLocalLink } from '../media/useDecryptedMedia';
import { requestComposerFocus } from '../parts/focus';
import { useListState } from '../parts/list-state';
import { useReply } from '../parts/reply';
import type { ChatFacts } from './chat-facts';
import { askDeleteForAll, askDeleteForMe } from './delete-messages';
import { reactTo } from './react-to';

interface Position {
  x: number;
  y: number;
}

const BESIDE_PX = 12;

/** What can be done with one message. `position` is where the menu stands. */
export function messageMenuItems(
  message: ChatMessage,
  chat: ChatFacts,
  position: Position,
): MenuItem[] {
  const { id, mine, mediaKind = 'text' } = message;
  // Until a file is uploaded, its link leads nowhere for others.
  const mediaUrl = isLocalLink(message.mediaUrl ?? '') ? undefined : message.mediaUrl;
  const text = (mediaKind !== 'text' && mediaUrl) || message.body;
  const copyItem: MenuItem = {
    id: 'copy',
    icon: 'copy',
    label: 'Копировать',
    onClick: () => void copy(text),
  };
  if (message.retracted) return [copyItem];

  const isFile = fileKindOf(message) !== null;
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
    text !== '' && copyItem,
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
      onClick() {
        const { x, y } = position;
        useListState.setState({
          forwardMenu: { x: x + BESIDE_PX, y: y + BESIDE_PX, messages: [message] },
        });
      },
    },
    {
      id: 'react',
      icon: 'emoji',
      label: 'Реакция',
      onClick: () => void reactTo(chat.jid, id, '👍'),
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

async function copy(text: string): Promise<void> {
  const { ok } = await createPlatform().clipboard.writeText(text);
  if (!ok) showToast('Не удалось скопировать');
}

function editMessage({ id, body }: ChatMessage, chat: ChatFacts): void {
  showPrompt({
    title: 'Изменить сообщение',
    initial: body,
    multiline: true,
    submitLabel: 'Сохранить',
    async onSubmit(text) {
      if (text === body) return;
      try {
        await correctMessage(chat.jid, id, text);
      } catch (error) {
        showError(error);
        requestComposerFocus();
      }
    },
  });
}
