import { IconButton } from '../../kit/IconButton';
import { isMobileShell } from '../../platform/detect';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CameraButton, cameraFlip } from './CameraButton';
import { isRingingHere } from './call-texts';
import { HangUpButton } from './HangUpButton';
import { MicrophoneButton } from './MicrophoneButton';
import { RouteButton } from './RouteButton';
import { ScreenButton } from './screen/ScreenButton';
import './CallTools.css';

/** What the user does with the call, within reach of a thumb. */
export function CallTools({ session }: { session: CallSession }) {
  const isRinging = isRingingHere(session);
  return (
    <footer
      role="toolbar"
      aria-label="Управление звонком"
      className={isRinging ? 'call-tools ringing' : 'call-tools'}
    >
      {isRinging ? <Answers session={session} /> : <Controls session={session} />}
    </footer>
  );
}

function Answers({ session: { media } }: { session: CallSession }) {
  const hasVideo = media.includes('video');
  return (
    <>
      <HangUpButton title="Отклонить" onClick={() => void callController.rejectIncoming()} />
      <IconButton
        className="call-answer"
        icon={hasVideo ? 'video' : 'phone-in'}
        title={hasVideo ? 'Ответить с видео' : 'Ответить'}
        onClick={() => void callController.acceptIncoming()}
      />
    </>
  );
}

function Controls({ session }: { session: CallSession }) {
  const { state, isMuted, isCameraOn } = session;
  if (state === 'failed') {
    return <IconButton icon="close" title="Закрыть" onClick={() => void callController.hangup()} />;
  }
  const { run: flip, ...flipButton } = cameraFlip();
  return (
    <>
      <MicrophoneButton isMuted={isMuted} onChange={(isOn) => callController.setMicOn(isOn)} />
      <CameraButton session={session} />
      {isCameraOn && isMobileShell() && <IconButton {...flipButton} onClick={flip} />}
      <RouteButton />
      <ScreenButton isOn={session.isScreenOn} disabled={state !== 'active'} />
      <HangUpButton onClick={() => void callController.hangup()} />
    </>
  );
}
