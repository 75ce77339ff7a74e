import { memo, useState } from 'react';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { menuEvents } from '../../kit/long-press';
import { badgeText } from '../../kit/unread-badge';
import { myMucAffiliation } from '../../messaging/rooms/members';
import { Icon } from '../../visuals/icons';
import { useComputerMusic } from '../computer-sound/players';
import { cabinDirectory } from '../directory/directory';
import { cabinRowNote, memberPreview } from '../directory/rooms';
import { useCabinRow } from '../directory/rows';
import { useSpaceHead } from '../directory/space-head';
import { useMusicRoom, useSongLabel } from '../music/ui/present-song';
import { useOpenCabin } from '../session/state';
import { attempt } from './attempt';
import { CabinPort } from './CabinPort';
import { HIDDEN_TEXT } from './cabin-texts';
import { openCabinView } from './open-cabin-view';
import { openChat, useUnreadIn } from './open-chat';
import './CabinRowButton.css';

const OFFLINE = 'Кто там, видно, когда есть связь';

/** One cabin of the list. Whoever comes or goes there redraws its own row only. */
export const CabinRowButton = memo(function CabinRowButton({ room }: { room: BareJid }) {
  const { name, inVoice, here, joining, mine, isHidden } = useCabinRow(room);
  const notice = useOpenCabin(({ cabin }) => (cabin?.room === room ? cabin.notice : null));
  const isOnline = useSession(({ conn }) => conn === 'online');
  const isHead = useSpaceHead((head) => head.isActive);
  const unread = useUnreadIn(room);
  const song = useSongLabel();
  const computer = useComputerMusic(room);
  const playing = (useMusicRoom() === room && song) || computer;
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  const note = cabinRowNote({ joining, here });
  const count = inVoice.length;
  const absence = isOnline ? isHidden && HIDDEN_TEXT : OFFLINE;
  const enter = () => (here ? openCabinView() : void attempt(() => comeIn(room)));
  const items: MenuItem[] = [
    { id: 'enter', icon: 'room', label: here ? 'Открыть' : 'Войти', onClick: enter },
    { id: 'chat', icon: 'chat', label: 'Чат каюты', onClick: () => openChat(room) },
  ];
  if (mine || isHead) {
    items.push({
      ...{ id: 'remove', icon: 'trash', label: 'Удалить каюту', danger: true },
      onClick: () => void attempt(() => cabinDirectory.remove(room)),
    });
  }
  // Until the room has told, the user may be its owner.
  if (!mine && myMucAffiliation(room) !== '') {
    items.push({
      ...{ id: 'quit', icon: 'close', label: 'Убрать из списка', danger: true },
      onClick: () => void attempt(() => cabinDirectory.quit(room)),
    });
  }
  return (
    <>
      <button
        type="button"
        className={here ? 'cabin-row here' : 'cabin-row'}
        onClick={enter}
        {...menuEvents(setMenu)}
      >
        <CabinPort count={count} />
        <span className="cabin-row-names">
          <span>
            <b title={name}>{name}</b>
            {note && <i>{note}</i>}
          </span>
          <small>{notice ?? (absence || memberPreview(inVoice))}</small>
          {playing && (
            <small className="cabin-row-song">
              <Icon name="music" size={14} />
              <span>{playing}</span>
            </small>
          )}
        </span>
        {unread > 0 && (
          <span className="cabin-row-unread" role="img" aria-label={`непрочитанных: ${unread}`}>
            <Icon name="chat" size={16} />
            {badgeText(unread)}
          </span>
        )}
        {count > 0 && (
          <span className="cabin-row-count" title={`${count} в голосе`}>
            {count}
          </span>
        )}
      </button>
      {menu && <ContextMenu {...menu} items={items} onClose={() => setMenu(null)} />}
    </>
  );
});

/** Where something keeps the user from talking, the cabin itself says what to do about it. */
async function comeIn(room: BareJid): Promise<void> {
  const isThere = await cabinDirectory.join(room);
  if (isThere && useOpenCabin.getState().cabin?.voice === 'off') openCabinView();
}
