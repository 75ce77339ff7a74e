import { useState } from 'react';
import { chatName } from '../../../chats/chat-name';
import { findContact } from '../../../chats/contact-list';
import { useSession } from '../../../chats/store';
import { Button } from '../../../kit/Button';
import { IconButton } from '../../../kit/IconButton';
import { ModalCard } from '../../../kit/ModalCard';
import { showError, showToast } from '../../../kit/toast';
import { mayChangeMembers } from '../../../messaging/rooms/members';
import { useNeedsReview } from '../../../messaging/rooms/RoomRecipientsReview';
import { useStoredLevel } from '../../../visuals/avatar';
import { CallHeading } from '../../ui/CallHeading';
import { CallReportPanel } from '../../ui/CallReportPanel';
import { HangUpButton } from '../../ui/HangUpButton';
import { MicrophoneButton } from '../../ui/MicrophoneButton';
import { RouteButton } from '../../ui/RouteButton';
import { CompanionStage } from '../../ui/stage/CompanionStage';
import { MAX_CALL_PARTICIPANTS } from '../cabin-state';
import { type RoomCallSnapshot, roomCallManager } from '../manager';
import { CallInvitePanel } from './CallInvitePanel';
import { CallPeople } from './CallPeople';
import { CallTrust } from './CallTrust';
import { type CallPerson, useCallPeople } from './call-people';
import { setSmall } from './window-size';
import '../../ui/CallCard.css';
import './GroupCallCard.css';

/** The call in front of everything else: the people in it, and how well each can be heard. */
export function GroupCallCard({ call }: { call: RoomCallSnapshot }) {
  const { room, micOn, isHeld, isOffline } = call;
  const people = useCallPeople(call);
  const mayInvite = useSession(({ contacts, jid }) => {
    const group = findContact(contacts, room);
    return group !== undefined && jid !== null && mayChangeMembers(group, jid);
  });
  const needsReview = useNeedsReview(room);
  const [wanted, setPanel] = useState<'invite' | 'report' | null>(null);
  const name = chatName(room);
  const count = people.length + 1;
  const minimize = () => setSmall(true);
  // The right may be lost meanwhile.
  const panel = wanted === 'invite' && !mayInvite ? null : wanted;
  const closePanel = () => setPanel(null);

  return (
    <ModalCard label={`Звонок группы: ${name}`} className="call-card group-call" onClose={minimize}>
      <header>
        <CallHeading
          name={name}
          line={isOffline ? offlineLine(people) : countLine(count)}
          isWeak={isOffline}
          note={isHeld ? 'Идёт личный звонок: группа вас не слышит' : undefined}
        />
        {mayInvite && (
          <IconButton
            icon="contact"
            title="Добавить участника"
            aria-pressed={panel === 'invite'}
            onClick={() => setPanel(panel === 'invite' ? null : 'invite')}
          />
        )}
        <IconButton
          icon="log"
          title="Отчёт о звонке – что происходит с соединением"
          aria-pressed={panel === 'report'}
          onClick={() => setPanel(panel === 'report' ? null : 'report')}
        />
        <IconButton icon="chat" title="В чат – звонок продолжается" onClick={minimize} />
      </header>
      <div className="call-stage">
        <Companions call={call} people={people} />
      </div>
      <div className="group-call-side">
        {panel === 'invite' && <CallInvitePanel room={room} count={count} onClose={closePanel} />}
        {panel === 'report' && <CallReportPanel onClose={closePanel} />}
        {panel === null && <CallPeople call={call} people={people} />}
        {panel === null && <CallTrust room={room} people={people} />}
        {panel === null && !needsReview && count < MAX_CALL_PARTICIPANTS && (
          <Button
            icon="chat"
            disabled={isOffline}
            title="Написать в чат, что звонок начался"
            onClick={() => void announce()}
          >
            Позвать
          </Button>
        )}
      </div>
      <footer role="toolbar" aria-label="Управление звонком" className="call-tools">
        <MicrophoneButton
          isMuted={!micOn}
          isHeld={isHeld}
          onChange={(isOn) => roomCallManager.setMicOn(isOn)}
        />
        <RouteButton />
        <HangUpButton title="Выйти из звонка" onClick={() => void roomCallManager.leave()} />
      </footer>
    </ModalCard>
  );
}

function offlineLine(people: readonly CallPerson[]): string {
  const isHeard = people.some(({ state, isLost }) => state === 'active' && !isLost);
  return isHeard ? 'Нет связи с сервером, разговор идёт' : 'Нет связи с сервером';
}

function countLine(count: number): string {
  return count > 1
    ? `Участников: ${count} / ${MAX_CALL_PARTICIPANTS}`
    : 'Пока вы одни – заходите, кто хочет';
}

interface CompanionsProps {
  call: RoomCallSnapshot;
  people: readonly CallPerson[];
}

function Companions({ call: { myNick, micOn }, people }: CompanionsProps) {
  const account = useSession((session) => session.jid);
  const self = {
    id: myNick,
    name: 'Вы',
    muted: !micOn,
    level: useStoredLevel(account ?? undefined),
  };
  const others = people.map(({ nick, name, device, level, state, isMuted, isLost }) => ({
    ...{ id: nick, name, level, muted: isMuted, note: device },
    active: state === 'active' && !isLost,
  }));
  return <CompanionStage people={[self, ...others]} readLevels={readCallLevels} />;
}

/** How loud each speaks, by nick. */
function readCallLevels(): Record<string, number> {
  const { local, remote } = roomCallManager.speakingLevels();
  const { myNick = '' } = roomCallManager.snapshot() ?? {};
  return { ...Object.fromEntries(remote), [myNick]: local ?? 0 };
}

async function announce(): Promise<void> {
  try {
    await roomCallManager.announceInChat();
    showToast('В чат группы ушло: начался групповой звонок');
  } catch (error) {
    showError(error);
  }
}
