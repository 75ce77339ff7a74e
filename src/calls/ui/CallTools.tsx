import { IconButton } from '../../kit/IconButton';
import { isMobileShell } from '../../platform/detect';
import { cycleCallRoute, useCallRouteButton } from '../audio/call-audio';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CameraButton, cameraFlip } from './CameraButton';
import { isRingingHere } from './call-texts';
import { MicrophoneButton } from './MicrophoneButton';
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
      <IconButton
        className="call-hang-up"
        icon="phone-down"
        title="Отклонить"
        onClick={() => void callController.rejectIncoming()}
      />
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
  const routeButton = useCallRouteButton();
  if (state === 'failed') {
    return <IconButton icon="close" title="Закрыть" onClick={() => void callController.hangup()} />;
  }
  const { run: flip, ...flipButton } = cameraFlip();
  return (
    <>
      <MicrophoneButton isMuted={isMuted} />
      <CameraButton session={session} />
      {isCameraOn && isMobileShell() && <IconButton {...flipButton} onClick={flip} />}
      {routeButton && <IconButton {...routeButton} onClick={() => void cycleCallRoute()} />}
      {state === 'active' && <ScreenButton isOn={session.isScreenOn} />}
      <IconButton
        className="call-hang-up"
        icon="phone-down"
        title="Положить трубку"
        onClick={() => void callController.hangup()}
      />
    </>
  );
}
