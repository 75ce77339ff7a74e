import { useEffect } from 'react';
import { chatName } from '../../chats/chat-name';
import { IconButton } from '../../kit/IconButton';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CameraButton } from './CameraButton';
import { callLine } from './call-texts';
import { useCallView } from './call-view';
import { MicrophoneButton } from './MicrophoneButton';
import { useHasVideo } from './pictures';
import { sceneForCall } from './stage/scenes';
import './CallBar.css';

interface CallBarProps {
  session: CallSession;
  onExpand: () => void;
}

/** The call while the user does something else. */
export function CallBar({ session, onExpand }: CallBarProps) {
  const wasActive = useCallView((view) => view.wasActive);
  const hasVideo = useHasVideo(session);
  const scene = sceneForCall({ ...session, wasActive, quality: 'good' });
  // On a phone the chat makes room for it.
  useEffect(() => {
    const { dataset } = document.documentElement;
    dataset.callPip = '1';
    return () => {
      delete dataset.callPip;
    };
  }, []);
  return (
    <section className="call-bar" aria-label="Идёт звонок">
      <button type="button" className="call-bar-names" onClick={onExpand}>
        <span>{callLine(session, scene, hasVideo)}</span>
        <b>{chatName(session.peerJid)}</b>
      </button>
      <MicrophoneButton isMuted={session.isMuted} />
      <CameraButton session={session} />
      <IconButton icon="fullscreen" title="Развернуть звонок" onClick={onExpand} />
      <IconButton
        className="call-hang-up"
        icon="phone-down"
        title="Положить трубку"
        onClick={() => void callController.hangup()}
      />
    </section>
  );
}
