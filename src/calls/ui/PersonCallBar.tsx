import { chatName } from '../../chats/chat-name';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CallBar } from './CallBar';
import { CameraButton } from './CameraButton';
import { callLine } from './call-texts';
import { useCallView } from './call-view';
import { MicrophoneButton } from './MicrophoneButton';
import { useHasVideo } from './pictures';
import { sceneForCall } from './stage/scenes';

/** A call between two while the user does something else. */
export function PersonCallBar({ session }: { session: CallSession }) {
  const wasActive = useCallView((view) => view.wasActive);
  const hasVideo = useHasVideo(session);
  const scene = sceneForCall({ ...session, wasActive, quality: 'good' });
  return (
    <CallBar
      line={callLine(session, scene, hasVideo)}
      name={chatName(session.peerJid)}
      onExpand={() => callController.setMinimized(false)}
      hangUp={{ onClick: () => void callController.hangup() }}
    >
      <MicrophoneButton
        isMuted={session.isMuted}
        onChange={(isOn) => callController.setMicOn(isOn)}
      />
      <CameraButton session={session} />
    </CallBar>
  );
}
