import { chatName } from '../../chats/chat-name';
import { PlanetAvatar } from '../../visuals/avatar';
import { useDeskState, useLinkSession } from '../state';
import { DeskChat } from './DeskChat';
import './LinkDeskView.css';

interface LinkDeskViewProps {
  /** It has a window to itself. */
  full?: boolean;
}

/** What the two devices share, on either side. */
export function LinkDeskView({ full }: LinkDeskViewProps) {
  const note = useDeskState((desk) => desk.note);
  const isSilent = useDeskState((desk) => desk.open && !desk.micOn && desk.chat.length === 0);
  return (
    <div className={full ? 'link-desk full' : 'link-desk'}>
      <p className="link-desk-note" role="status">
        {note || 'Канал Link'}
      </p>
      {full && isSilent && <Figure />}
      <DeskChat />
    </div>
  );
}

/** Who it is, until there is something to see. */
function Figure() {
  const peer = useLinkSession((session) => session.peer);
  return (
    peer && (
      <div className="link-desk-figure">
        <PlanetAvatar name={chatName(peer)} jid={peer} size={112} />
        <p>Вас пока не слышно. Включите микрофон или напишите.</p>
      </div>
    )
  );
}
