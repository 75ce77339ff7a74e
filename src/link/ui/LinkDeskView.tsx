import { chatName } from '../../chats/chat-name';
import { PlanetAvatar } from '../../visuals/avatar';
import { linkRole, useDeskState, useLinkSession } from '../state';
import { DeskChat } from './DeskChat';
import { DeskNotes } from './DeskNotes';
import { useFileDrop } from './file-drop';
import { OwnScreenTools } from './OwnScreenTools';
import './LinkDeskView.css';

interface LinkDeskViewProps {
  /** It has a window to itself. */
  full?: boolean;
}

/** What the two devices share where this one doesn't see the other's screen. */
export function LinkDeskView({ full }: LinkDeskViewProps) {
  const note = useDeskState((desk) => desk.note);
  const isVisited = useLinkSession((session) => linkRole(session) === 'host');
  const isSilent = useDeskState((desk) => desk.open && !desk.micOn && desk.chat.length === 0);
  const drop = useFileDrop(full ? 'link-desk full' : 'link-desk');
  return (
    <div {...drop}>
      <p className="link-desk-note" role="status">
        {note || 'Канал Link'}
      </p>
      {isVisited && <OwnScreenTools />}
      {full && isSilent && <Figure />}
      <DeskNotes />
      <DeskChat hasMicrophone />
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
