/*
 * Builds the context menu of a cabin from the user's permissions, the cabin's kind of origin and
 * this device's preferences. Simple entries run their command at once through `report`; those that
 * need a further choice call `onPanel`, and the parent opens the panel. Deleting asks first.
 */
import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { askFirst } from '../../kit/question';
import { Icon } from '../../visuals/icons';
import { copyRoomsText } from '../absent';
import { isChannelMuted, muteChannel, toggleHiddenNames, togglePinChannel } from '../channel-prefs';
import { cloneChannel, deleteChannel } from '../channels';
import { channelLinkText } from '../invitations';
import { hasRoomPermission } from '../roles';
import { roomsStore } from '../store';
import type { RoomsChannel } from '../types';
import { focusChat } from './ChannelChat';
import type { PanelAt } from './ChannelPanel';
import { report } from './report';

/**
 * `x`, `y` and `onClose` go on to `ContextMenu` untouched.
 */
interface ChannelMenuProps {
  x: number;
  y: number;
  channel: RoomsChannel;
  /** More is to be chosen. */
  onPanel: (kind: PanelAt['kind']) => void;
  /**
   * Also used by the chat entry when another cabin is open.
   */
  onEnter: () => void;
  onCreate: () => void;
  onClose: () => void;
}

/** What can be done with a cabin from outside. */
export function ChannelMenu({ channel, onPanel, onEnter, onCreate, ...menu }: ChannelMenuProps) {
  const { id, name, custom } = channel;
  // Read without a subscription: a change in the store doesn't by itself redraw an open menu.
  const { channelPrefs, channelId, link } = roomsStore.getState();
  // A mute can run out by itself, so the present time decides whether the menu offers to mute or
  // to unmute.
  const isMuted = isChannelMuted(channelPrefs, id, Date.now());
  const canInvite = hasRoomPermission('invite');
  const canManage = hasRoomPermission('channels.manage');
  // A missing permission leaves `false` in place of an entry, which keeps the order readable in
  // one list; the `false` ones are dropped before the menu is drawn.
  const items: (MenuItem | false)[] = [
    canInvite && {
      ...{ id: 'invite', icon: 'contact', label: 'Позвать в каюту…' },
      onClick: () => onPanel('invite'),
    },
    {
      ...{ id: 'pin', icon: 'pin' },
      label: channelPrefs.pinned.includes(id) ? 'Открепить' : 'Закрепить каюту вверху',
      onClick: () => void report(togglePinChannel(id)),
    },
    {
      ...{ id: 'copy', icon: 'link', label: 'Копировать ссылку' },
      onClick: () =>
        void report(
          copyRoomsText(channelLinkText(link.server, channel)),
          'Ссылка на каюту скопирована.',
        ),
    },
    {
      ...{ id: 'chat', icon: 'chat', label: 'Открыть чат' },
      // The field to focus belongs to the open cabin, so for any other one the user has to enter
      // first.
      onClick: () => (id === channelId ? focusChat() : onEnter()),
    },
    canInvite && {
      ...{ id: 'status', icon: 'edit', label: 'Установить статус каюты' },
      // Setting the status hangs on the permission to invite, not on `channels.manage`.
      onClick: () => onPanel('status'),
    },
    {
      ...{ id: 'names', icon: 'eye' },
      label: (
        <>
          Скрыть имена{' '}
          {channelPrefs.hiddenNames.includes(id) && (
            <Icon name="check" size={14} title="включено" />
          )}
        </>
      ),
      onClick: () => void report(toggleHiddenNames(id)),
    },
    isMuted
      ? {
          ...{ id: 'unmute', icon: 'speaker', label: 'Включить уведомления каюты' },
          // null lifts the mute. Don't mix it up with 0, which the panel passes to mute for good.
          onClick: () => void report(muteChannel(id, null), 'Каюта снова со звуками.'),
        }
      : {
          ...{ id: 'mute', icon: 'mute', label: 'Заглушить каюту ›' },
          onClick: () => onPanel('mute'),
        },
    canManage &&
      custom && {
        ...{ id: 'setup', icon: 'settings', label: 'Настроить каюту' },
        // Built-in cabins get no entry for setup or deletion, though they can be cloned.
        onClick: () => onPanel('setup'),
      },
    canManage && {
      ...{ id: 'clone', icon: 'copy', label: 'Клонировать каюту' },
      onClick: () => void report(cloneChannel(id), 'Копия каюты создана.'),
    },
    canManage && {
      ...{ id: 'create', icon: 'plus', label: 'Создать голосовую каюту' },
      onClick: onCreate,
    },
    canManage &&
      custom && {
        ...{ id: 'delete', icon: 'trash', label: 'Удалить каюту', danger: true },
        onClick: () => void remove(id, name),
      },
  ];
  return <ContextMenu {...menu} items={items.filter((item) => item !== false)} />;
}

async function remove(id: string, name: string): Promise<void> {
  // Whoever declines the question leaves the cabin as it is, and no notice follows.
  if (await askFirst(`Удалить «${name}» у всей семьи?`, 'Удалить')) {
    await report(deleteChannel(id), 'Каюта удалена.');
  }
}
