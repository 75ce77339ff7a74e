import { callController } from '../../calls/controller';
import { currentAccount } from '../../chats/account';
import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { copyText } from '../../kit/clipboard';
import { showToast } from '../../kit/toast';
import { myMucAffiliation } from '../../messaging/rooms/members';
import { isCabinModerator, kickFromCabin, sendMuteRequest } from '../directory/moderation';
import { useMusic } from '../music/store';
import { useMusicRoom } from '../music/ui/present-song';
import { musicRoomManager } from '../session/manager';
import type { CabinMember } from '../session/members';
import { type OpenCabin, useOpenCabin } from '../session/state';
import { attempt } from './attempt';
import { CabinPersonVolume } from './CabinPersonVolume';
import { openChat } from './open-chat';

interface PersonMenuProps {
  x: number;
  y: number;
  member: CabinMember;
  onClose: () => void;
}

/** What can be done with somebody in the cabin: how loud they are, to write, to call. */
export function PersonMenu({ member, ...menu }: PersonMenuProps) {
  const cabin = useOpenCabin((open) => open.cabin);
  const isLeader = useMusic((music) => music.isLeader);
  const isHere = useMusicRoom() === cabin?.room;
  if (!cabin) return null;
  return (
    <ContextMenu
      {...menu}
      header={<CabinPersonVolume member={member} />}
      items={[
        ...personItems(member, cabin),
        ...cabinItems(member, cabin),
        ...(member.isSharing ? [screenItem(member)] : []),
        ...(isLeader && isHere && member.inVoice ? [musicItem(member)] : []),
      ]}
    />
  );
}

function personItems({ nick, name, person, isMuted }: CabinMember, cabin: OpenCabin): MenuItem[] {
  const isTalking = cabin.voice !== 'off';
  const call: MenuItem = {
    id: 'call',
    icon: 'phone',
    label: isTalking ? 'Позвонить – после голоса каюты' : 'Позвонить',
    disabled: !person || isTalking,
    onClick: () => void attempt(() => person && callController.startOutgoing(person, ['audio'])),
  };
  return [
    {
      id: 'mute',
      icon: isMuted ? 'speaker' : 'speaker-off',
      label: isMuted ? 'Снова слышать' : 'Заглушить у себя',
      onClick: () => musicRoomManager.setUserMuted(nick, !isMuted),
    },
    {
      id: 'write',
      icon: 'chat',
      label: 'Написать',
      disabled: !person,
      onClick: () => person && openChat(person),
    },
    // Nobody calls themselves on their other device.
    ...(person === currentAccount().jid ? [] : [call]),
    {
      id: 'copy',
      icon: 'copy',
      label: 'Скопировать имя',
      onClick: () => void copyText(name, 'Имя скопировано'),
    },
  ];
}

function cabinItems({ nick, name, inVoice }: CabinMember, { room }: OpenCabin): MenuItem[] {
  const items: MenuItem[] = [];
  if (inVoice) {
    items.push({
      ...{ id: 'mute-all', icon: 'mic-off', label: 'Заглушить у всех' },
      onClick: () =>
        void attempt(async () => {
          await sendMuteRequest(room, nick);
          showToast(`${name}: попросили выключить микрофон`);
        }),
    });
  }
  if (isCabinModerator(myMucAffiliation(room))) {
    items.push({
      ...{ id: 'kick', icon: 'phone-off', label: 'Убрать из каюты' },
      onClick: () =>
        void attempt(async () => {
          await kickFromCabin(room, nick);
          showToast(`${name} больше не в каюте`);
        }),
    });
  }
  return items;
}

function screenItem({ nick }: CabinMember): MenuItem {
  return {
    ...{ id: 'watch', icon: 'screen-share', label: 'Смотреть экран' },
    onClick: () => void attempt(() => musicRoomManager.screens?.watch(nick)),
  };
}

function musicItem({ nick }: CabinMember): MenuItem {
  return {
    ...{ id: 'handover', icon: 'music', label: 'Передать Tunora' },
    onClick: () => void attempt(() => musicRoomManager.music?.handOver(nick)),
  };
}
