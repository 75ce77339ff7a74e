import { callController } from '../controller';
import { CallBar } from './CallBar';
import { CallCard } from './CallCard';
import { CallSound } from './CallSound';
import { useCallView } from './call-view';

/** The one screen of a call: a card over everything, or a small bar while the user does other things. */
export function CallWindow() {
  const session = useCallView((view) => view.session);
  const minimized = useCallView((view) => view.minimized);
  if (!session) return null;
  const isOver = session.state === 'ended' || session.state === 'failed';
  return (
    <>
      {!isOver && <CallSound />}
      {minimized ? (
        <CallBar session={session} onExpand={() => callController.setMinimized(false)} />
      ) : (
        <CallCard key={session.id} session={session} />
      )}
    </>
  );
}
