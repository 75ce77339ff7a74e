import { renameCabin } from '../../cabins/directory/own-devices';
import { chatName } from '../../chats/chat-name';
import { MUTE_OPTIONS, useChatPrefs } from '../../chats/chat-prefs';
import { findContact, isRoom } from '../../chats/contact-list';
import { isCabinJid } from '../../chats/conversation';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import type { MenuItem } from '../../kit/ContextMenu';
import { showPrompt } from '../../kit/prompt';
import { askFirst } from '../../kit/question';
import { showError, showToast } from '../../kit/toast';
import { announceLinkCard } from '../../link/cards';
import { openGeo } from '../../location/session';
import { myMucAffiliation } from '../../messaging/rooms/members';
import { openOverlay } from '../parts/overlays';
import { exportChatLog } from './chat-log';
import { pickWallpaper } from './wallpaper-choice';

interface Position {
  x: number;
  y: number;
}

/** A menu that opens from a menu stands beside its point, not under it. */
const SUBMENU_OFFSET = 24;

/** Everything that can be done with a whole chat. `position` is where the menu stands. */
export function chatMenuItems(jid: BareJid, position: Position): MenuItem[] {
  const { contacts, jid: ownJid } = useSession.getState();
  const prefs = useChatPrefs.getState();
  const contact = findContact(contacts, jid);
  const isSaved = jid === ownJid;
  const isPerson = !isSaved && !isRoom(contact);
  /** On the list of chats, where cabins don't stand. */
  const isListed = !isCabinJid(jid);
  const isArchived = prefs.isArchived(jid);
  const beside = { jid, x: position.x + SUBMENU_OFFSET, y: position.y };

  const items: (MenuItem | false | undefined)[] = [
    isListed && {
      id: 'pin',
      icon: 'pin',
      label: prefs.isPinned(jid, contact?.kind) ? 'Открепить' : 'Закрепить вверху',
      onClick: () => prefs.togglePin(jid, contact?.kind),
    },
    isPerson && {
      id: 'omemo-devices',
      icon: 'lock',
      label: 'Устройства OMEMO…',
      onClick: () => openOverlay('contactDevices', { jid }),
    },
    isPerson && {
      id: 'share-contact',
      icon: 'contact',
      label: 'Поделиться контактом',
      onClick: () => openOverlay('shareContact', { jid }),
    },
    !isSaved && {
      id: 'geo',
      icon: 'globe',
      label: 'Связь GPS',
      onClick: () => openGeo(jid),
    },
    prefs.isMuted(jid)
      ? {
          id: 'unmute',
          icon: 'speaker',
          label: 'Включить звук',
          onClick: () => prefs.setMute(jid, null),
        }
      : {
          id: 'mute',
          icon: 'mute',
          label: 'Выключить уведомления',
          onClick: () => openOverlay('muteMenu', beside),
        },
    isListed && {
      id: 'folder',
      icon: 'folder-plus',
      label: 'В папку…',
      onClick: () => openOverlay('folderMenu', beside),
    },
    isListed && {
      id: 'archive',
      icon: 'archive',
      label: isArchived ? 'Вернуть из архива' : 'В архив',
      onClick() {
        prefs.setArchived(jid, !isArchived);
        showToast(isArchived ? 'Чат вернулся в список' : 'Чат в архиве. Меню списка → «Архив»');
      },
    },
    {
      id: 'rename',
      icon: 'edit',
      label: isSaved ? 'Переименовать (локально)' : 'Переименовать',
      onClick: () =>
        showPrompt({
          title: isListed ? 'Имя контакта' : cabinTitle(jid),
          initial: contact ? prefs.displayName(contact, ownJid) : chatName(jid),
          onSubmit: (text) => rename(jid, text),
        }),
    },
    {
      id: 'wallpaper',
      icon: 'image',
      label: 'Фон чата…',
      onClick: () => pickWallpaper(jid),
    },
    {
      id: 'wallpaper-clear',
      icon: 'close',
      label: 'Убрать фон',
      disabled: !prefs.get(jid).wallpaper,
      onClick: () => void prefs.setWallpaper(jid, null),
    },
    {
      id: 'chat-log',
      icon: 'download',
      label: 'Выгрузить полные логи диалога',
      onClick: () => void exportChatLog(jid),
    },
    {
      id: 'clear',
      icon: 'trash',
      label: 'Очистить историю (у меня)',
      async onClick() {
        const question = 'Очистить переписку только на этом устройстве?';
        if (await askFirst(question, 'Очистить')) useSession.getState().clearChat(jid);
      },
    },
    !isSaved && {
      id: 'delete',
      icon: 'trash',
      label: 'Удалить чат (у меня)',
      danger: true,
      onClick: () => openOverlay('deleteChat', { jid }),
    },
  ];
  return items.filter((item) => Boolean(item)) as MenuItem[];
}

export function muteMenuItems(jid: BareJid): MenuItem[] {
  return MUTE_OPTIONS.map(({ label, ms }) => ({
    id: `mute-${label}`,
    icon: 'mute',
    label,
    onClick: () => useChatPrefs.getState().setMute(jid, ms < 0 ? ms : Date.now() + ms),
  }));
}

/** Others go by what the owner calls a cabin. */
function cabinTitle(jid: BareJid): string {
  return myMucAffiliation(jid) === 'owner' ? 'Название каюты' : 'Название каюты для вас';
}

/** For the user alone, unless it is their cabin. */
function rename(jid: BareJid, name: string): void {
  if (isCabinJid(jid)) renameForAll(jid, name).catch(showError);
  else useChatPrefs.getState().setNickname(jid, name);
}

async function renameForAll(cabin: BareJid, name: string): Promise<void> {
  await renameCabin(cabin, name);
  // Members hear of it beside the card.
  if (myMucAffiliation(cabin) === 'owner') void announceLinkCard(true);
}
