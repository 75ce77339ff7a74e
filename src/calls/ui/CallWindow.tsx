import { CallCard, type InviteComponent } from './CallCard';
import { CallSound } from './CallSound';
import { useCallView } from './call-view';
import { PersonCallBar } from './PersonCallBar';

interface CallWindowProps {
  /** Brings a third person in. */
  Invite?: InviteComponent;
}

/** The one screen of a call: a card over everything, or a small bar while the user does other things. */
export function CallWindow({ Invite }: CallWindowProps) {
  const session = useCallView((view) => view.session);
  const remoteStream = useCallView((view) => view.remoteStream);
  const minimized = useCallView((view) => view.minimized);
  if (!session) return null;
  const isOver = session.state === 'ended' || session.state === 'failed';
  return (
    <>
      {!isOver && <CallSound stream={remoteStream} />}
      {minimized ? (
        <PersonCallBar session={session} />
      ) : (
        <CallCard key={session.id} session={session} Invite={Invite} />
      )}
    </>
  );
}
