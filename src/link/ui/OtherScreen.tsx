import { chatName } from '../../chats/chat-name';
import { PlanetAvatar } from '../../visuals/avatar';
import { useDeskState, useLinkSession } from '../state';
import { DeskChat } from './DeskChat';
import { DeskNotes } from './DeskNotes';
import { DeskPicture } from './DeskPicture';
import { useFileDrop } from './file-drop';
import { Waves } from './Waves';
import './OtherScreen.css';

/** The screen of the computer over there, as large as there is room. */
export function OtherScreen({ isChatOpen }: { isChatOpen: boolean }) {
  const isShown = useDeskState((desk) => desk.watching !== '');
  const drop = useFileDrop(isChatOpen ? 'other-screen chat-open' : 'other-screen');
  return (
    <div {...drop}>
      <div className="desk-stage">
        {isShown ? <DeskPicture /> : <Awaited />}
        <LastLine />
        <DeskNotes />
      </div>
      <DeskChat hasMicrophone={false} />
    </div>
  );
}

function Awaited() {
  const peer = useLinkSession((session) => session.peer);
  return (
    <div className="desk-awaited">
      {peer && (
        <Waves>
          <PlanetAvatar name={chatName(peer)} jid={peer} size={112} />
        </Waves>
      )}
      <p>Ждём, пока на компьютере выберут монитор.</p>
    </div>
  );
}

/** What the other one has just written, while the chat is closed. */
function LastLine() {
  const line = useDeskState(({ chat }) => chat.findLast(({ from }) => from === 'peer'));
  return (
    line && (
      <p key={line.at} className="desk-said">
        {line.text}
      </p>
    )
  );
}
