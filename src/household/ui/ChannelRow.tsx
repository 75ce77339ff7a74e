/*
 * Draws one cabin as a list item: a wide button that enters it, and a small one that opens its
 * menu. The menu and the panel are separate pieces of state. Choosing a panel in the menu copies
 * the menu's place into the panel's state, so the panel can stay after the menu has closed. The
 * rest is worked out anew at each render from the channel, the people inside and the shared
 * preferences.
 */
import { useState } from 'react';
import { CabinPort } from '../../cabins/ui/CabinPort';
import { IconButton } from '../../kit/IconButton';
import { useMenuButton } from '../../kit/menu-button';
import { Icon } from '../../visuals/icons';
import { isChannelMuted } from '../channel-prefs';
import { hasChannelPassword } from '../passwords';
import type { LobbyEntry, RoomsChannel } from '../types';
import { ChannelMenu } from './ChannelMenu';
import { ChannelPanel, type PanelAt } from './ChannelPanel';
import { KIND_LABELS } from './texts';
import { useRooms } from './use-rooms';

interface ChannelRowProps {
  channel: RoomsChannel;
  /** Who is there. */
  inside: readonly LobbyEntry[];
  onEnter: () => void;
  /** The user wants another cabin. */
  onCreate: () => void;
}

/** One cabin of the list. */
export function ChannelRow({ channel, inside, onEnter, onCreate }: ChannelRowProps) {
  const { id, name, kind, status } = channel;
  // 'passwords' is named but not taken out: hasChannelPassword(id) gets no state from here, so
  // this key is what ties the row to changes of passwords.
  const { channelPrefs, channelId } = useRooms('channelPrefs', 'channelId', 'passwords');
  const { menu, closeMenu, buttonEvents } = useMenuButton(({ right, bottom }) => ({
    x: right,
    y: bottom,
  }));
  // Holds both the place and the kind of the panel; null means that none is open.
  const [panel, setPanel] = useState<PanelAt | null>(null);
  const isMuted = isChannelMuted(channelPrefs, id, Date.now());
  const isHere = id === channelId;
  // The first person with something playing gives the song line; songs of people further down the
  // list aren't shown.
  const playing = inside.find((person) => person.playing)?.playing;
  // Conditions that fail leave false here, which filter(Boolean) drops before joining, so a pinned
  // cabin with sound reads as its kind, then «закреплён», with one dot between.
  const marks = [
    KIND_LABELS[kind],
    channelPrefs.pinned.includes(id) && 'закреплён',
    isMuted && 'без звука',
  ];
  return (
    <li className={isMuted ? 'muted' : undefined}>
      <button
        type="button"
        className="rooms-channel"
        aria-current={isHere || undefined}
        onClick={onEnter}
        onContextMenu={(event) => {
          event.preventDefault();
          // A right click on the row goes through the same handler as the button with the dots.
          buttonEvents.onClick(event);
        }}
      >
        <CabinPort count={inside.length} />
        <span>
          <small>{marks.filter(Boolean).join(' · ')}</small>
          <b>
            {name}
            {hasChannelPassword(id) && <Icon name="lock" size={14} title="Каюта под паролем" />}
          </b>
          {status && <small className="rooms-channel-status">{status}</small>}
          {inside.length > 0 && (
            <small>
              {channelPrefs.hiddenNames.includes(id)
                ? `внутри ${inside.length}`
                : inside.map((person) => person.name).join(', ')}
            </small>
          )}
          {playing && <small className="rooms-channel-song">играет: {playing}</small>}
        </span>
      </button>
      <IconButton
        icon="more"
        size="small"
        title={`Меню каюты ${name}`}
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        {...buttonEvents}
      />
      {menu && (
        <ChannelMenu
          {...menu}
          channel={channel}
          onPanel={(kind) => setPanel({ ...menu, kind })}
          onEnter={onEnter}
          onCreate={onCreate}
          onClose={closeMenu}
        />
      )}
      {panel && <ChannelPanel {...panel} channel={channel} onClose={() => setPanel(null)} />}
    </li>
  );
}
