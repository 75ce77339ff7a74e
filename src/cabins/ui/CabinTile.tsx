import { memo } from 'react';
import { useSession } from '../../chats/store';
import { useMenuButton } from '../../kit/menu-button';
import { PlanetAvatar } from '../../visuals/avatar';
import { Icon, type IconName } from '../../visuals/icons';
import { type CabinMember, useCabinMember } from '../session/members';
import { useSpeakers } from '../session/state';
import { CabinPicture } from './CabinPicture';
import { PersonMenu } from './PersonMenu';
import { SpeakingBars } from './SpeakingBars';
import './CabinTile.css';

const GAP_PX = 4;
/** Longer words need a whole line of the list. */
const SHORT_WORDS = 14;

/** Somebody's voice or coming redraws their own tile only. */
export const CabinTile = memo(function CabinTile({ nick }: { nick: string }) {
  const member = useCabinMember(nick);
  const isSpeaking = useSpeakers(({ nicks, isSelf }) => (member.isMe ? isSelf : nicks.has(nick)));
  const { menu, closeMenu, buttonEvents } = useMenuButton(({ left, bottom }) => ({
    x: left,
    y: bottom + GAP_PX,
  }));
  const { name, device, person, isMe, inVoice, isMuted, trouble } = member;
  const shownName = [name, device].filter(Boolean).join(' · ');
  const isMine = useSession(({ jid }) => jid === person);
  const actions = isMine ? 'громкость, написать' : 'громкость, написать, позвонить';
  const isLong = trouble !== undefined && trouble.length > SHORT_WORDS;
  const states = [
    isSpeaking && 'говорит',
    !inVoice && 'не в голосе',
    isMuted && 'заглушён у меня',
    trouble,
  ].filter(Boolean);
  const content = (
    <>
      <span className="cabin-planet">
        <PlanetAvatar name={name} jid={person ?? undefined} />
        <CabinPicture member={member} />
        {isSpeaking && <SpeakingBars />}
      </span>
      <span className="cabin-name">
        <b>{shownName}</b>
        {trouble && <small className={isLong ? 'long' : undefined}>{trouble}</small>}
      </span>
      <Marks member={member} />
    </>
  );
  return (
    <li className={[!inVoice && 'away', isSpeaking && 'speaking'].filter(Boolean).join(' ')}>
      {isMe ? (
        <div className="cabin-tile">{content}</div>
      ) : (
        <button
          type="button"
          className="cabin-tile"
          title={`${shownName}: ${actions}`}
          aria-label={`${[shownName, ...states].join(', ')}: ${actions}`}
          aria-haspopup="menu"
          {...buttonEvents}
          onContextMenu={(event) => {
            event.preventDefault();
            buttonEvents.onClick(event);
          }}
        >
          {content}
        </button>
      )}
      {menu && <PersonMenu {...menu} member={member} onClose={closeMenu} />}
    </li>
  );
});

function Marks({ member }: { member: CabinMember }) {
  const { isMicOff, isDeaf, isMuted, isCameraOn, picture } = member;
  const marks: [boolean, IconName, string][] = [
    [isMicOff, 'mic-off', 'Микрофон выключен'],
    [isDeaf, 'headphones-off', 'Не слышит каюту'],
    [isMuted, 'speaker-off', 'Заглушён у меня'],
    // Who is seen needs no word for it.
    [isCameraOn && !picture, 'video', 'Камера включена'],
  ];
  return marks.map(
    ([isOn, icon, title]) => isOn && <Icon key={icon} name={icon} size={16} title={title} />,
  );
}
