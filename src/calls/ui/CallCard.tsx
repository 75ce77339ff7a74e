import { useEffect, useState } from 'react';
import { IconButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { PlanetAvatar } from '../../visuals/avatar';
import { cycleCallRoute, useCallRouteButton } from '../audio/call-audio';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CallCipherBadge } from './CallCipherBadge';
import { CallPicture } from './CallPicture';
import { CallReportPanel } from './CallReportPanel';
import { CameraButton } from './CameraButton';
import { callLine, isRingingHere } from './call-texts';
import { useCallView } from './call-view';
import { contactName } from './contact-name';
import { MicrophoneButton } from './MicrophoneButton';
import { useHasVideo } from './pictures';
import './CallCard.css';

/** The call in front of everything else. */
export function CallCard({ session }: { session: CallSession }) {
  const { id, peerJid, state, note } = session;
  const wasActive = useCallView((view) => view.wasActive);
  const hasVideo = useHasVideo(session);
  const [isReportOpen, setReportOpen] = useState(false);
  const name = contactName(peerJid);
  const isOver = state === 'ended' || state === 'failed';
  const canMinimize = !isOver && !isRingingHere(session);
  const minimize = () => callController.setMinimized(true);
  // Whoever is told of an error wants to know more.
  useEffect(() => setReportOpen(state === 'failed'), [state]);

  return (
    <ModalCard
      label={`Звонок: ${name}`}
      className={['call-card', hasVideo && 'video', state === 'ended' && 'over']
        .filter(Boolean)
        .join(' ')}
      onClose={canMinimize ? minimize : undefined}
    >
      <header>
        <div>
          <h2 title={name}>{name}</h2>
          <p role="status">{callLine(session, { wasActive, hasVideo })}</p>
          {note && <p className="call-note">{note}</p>}
        </div>
        {canMinimize && (
          <IconButton icon="chat" title="В чат – звонок продолжается" onClick={minimize} />
        )}
      </header>
      <div className="call-stage">
        {hasVideo ? (
          <CallPicture session={session} />
        ) : (
          <PlanetAvatar name={name} jid={peerJid} size={168} />
        )}
        {state === 'active' && <CallCipherBadge key={id} />}
      </div>
      {isReportOpen && state !== 'ended' && (
        <CallReportPanel onClose={() => setReportOpen(false)} />
      )}
      {state !== 'ended' && <CallTools session={session} />}
    </ModalCard>
  );
}

function CallTools({ session }: { session: CallSession }) {
  const routeButton = useCallRouteButton();
  const { state, media, isMuted } = session;
  if (isRingingHere(session)) {
    const hasVideo = media.includes('video');
    return (
      <footer role="toolbar" aria-label="Управление звонком" className="call-tools ringing">
        <IconButton
          className="call-hang-up"
          icon="phone-down"
          title="Отклонить"
          onClick={() => void callController.rejectIncoming()}
        />
        <IconButton
          data-first-focus
          className="call-answer"
          icon={hasVideo ? 'video' : 'phone-in'}
          title={hasVideo ? 'Ответить с видео' : 'Ответить'}
          onClick={() => void callController.acceptIncoming()}
        />
      </footer>
    );
  }
  const isFailed = state === 'failed';
  return (
    <footer role="toolbar" aria-label="Управление звонком" className="call-tools">
      {!isFailed && <MicrophoneButton isMuted={isMuted} />}
      {state === 'active' && <CameraButton isOn={session.isCameraOn} />}
      {!isFailed && routeButton && (
        <IconButton {...routeButton} onClick={() => void cycleCallRoute()} />
      )}
      <IconButton
        className={isFailed ? undefined : 'call-hang-up'}
        icon={isFailed ? 'close' : 'phone-down'}
        title={isFailed ? 'Закрыть' : 'Положить трубку'}
        onClick={() => void callController.hangup()}
      />
    </footer>
  );
}
