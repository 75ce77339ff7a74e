import { type ComponentType, useEffect, useState } from 'react';
import { chatName } from '../../chats/chat-name';
import { IconButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { isMobileShell } from '../../platform/detect';
import { callController } from '../controller';
import type { CallSession } from '../types';
import { CallCipherBadge } from './CallCipherBadge';
import { CallFan, type FanItem } from './CallFan';
import { CallFigure } from './CallFigure';
import { CallHeading } from './CallHeading';
import { CallPicture } from './CallPicture';
import { CallReportPanel } from './CallReportPanel';
import { CallTools } from './CallTools';
import { cameraFlip } from './CameraButton';
import { callLine, isRingingHere } from './call-texts';
import { useCallView } from './call-view';
import { useFullscreen } from './fullscreen';
import { useHasVideo, useMirror } from './pictures';
import { useCallVisual } from './stage/call-visual';
import { sceneForCall } from './stage/scenes';
import './CallCard.css';

export type InviteComponent = ComponentType<{ session: CallSession; onClose: () => void }>;

interface CallCardProps {
  session: CallSession;
  Invite?: InviteComponent;
}

/** The call in front of everything else: its figure, or what the two show each other. */
export function CallCard({ session, Invite }: CallCardProps) {
  const { state, note, isCameraOn, isScreenOn } = session;
  const wasActive = useCallView((view) => view.wasActive);
  const hasVideo = useHasVideo(session);
  const visual = useCallVisual(session);
  const [isReportOpen, setReportOpen] = useState(false);
  const [isFanOpen, setFanOpen] = useState(false);
  const [isInviting, setInviting] = useState(false);
  const [isMirrored, toggleMirror] = useMirror();
  const [isFull, toggleFull] = useFullscreen(hasVideo);
  const name = chatName(session.peerJid);
  const scene = sceneForCall({ ...session, wasActive, quality: visual.quality });
  const isEnded = state === 'ended';
  const canMinimize = !isEnded && state !== 'failed' && !isRingingHere(session);
  const minimize = () => callController.setMinimized(true);
  const putAway = () => void callController.hangup();
  // Whoever is told of an error wants to know more.
  useEffect(() => setReportOpen(state === 'failed'), [state]);

  const isCameraSeen = isCameraOn && !isScreenOn;
  const functions: (FanItem | false | undefined)[] = [
    {
      icon: 'log',
      title: isReportOpen ? 'Скрыть отчёт о звонке' : 'Отчёт о звонке',
      isOn: isReportOpen,
      run: () => setReportOpen(!isReportOpen),
    },
    isCameraSeen && {
      icon: 'mirror',
      title: isMirrored ? 'Не зеркалить своё превью' : 'Отзеркалить своё превью',
      isOn: isMirrored,
      run: toggleMirror,
    },
    hasVideo && {
      icon: isFull ? 'window' : 'fullscreen',
      title: isFull ? 'В окно' : 'На весь экран',
      run: toggleFull,
    },
    isCameraSeen && !isMobileShell() && cameraFlip(),
  ];
  const fan = isFanOpen && !isEnded && (
    <CallFan items={functions.filter((item) => !!item)} onClose={() => setFanOpen(false)} />
  );
  const figure = (
    <CallFigure
      session={session}
      scene={scene}
      small={hasVideo}
      isFanOpen={isFanOpen}
      onTap={() => setFanOpen(!isFanOpen)}
      {...visual}
    />
  );
  const cipher = state === 'active' && <CallCipherBadge state="dtls" />;
  const marks = { video: hasVideo, full: isFull, over: isEnded };
  const classNames = Object.entries(marks).flatMap(([mark, isOn]) => (isOn ? mark : []));

  return (
    <ModalCard
      label={`Звонок: ${name}`}
      className={['call-card', ...classNames].join(' ')}
      onClose={canMinimize ? minimize : state === 'failed' ? putAway : undefined}
    >
      <header>
        {hasVideo && figure}
        <CallHeading
          name={name}
          line={callLine(session, scene, hasVideo)}
          isWeak={scene === 'nebula' || scene === 'ripple'}
          note={note}
        >
          {hasVideo && cipher}
        </CallHeading>
        {Invite && state === 'active' && (
          <IconButton
            icon="contact"
            title="Добавить участника"
            aria-pressed={isInviting}
            onClick={() => setInviting(!isInviting)}
          />
        )}
        {canMinimize && (
          <IconButton icon="chat" title="В чат – звонок продолжается" onClick={minimize} />
        )}
      </header>
      {hasVideo && fan}
      {hasVideo ? (
        <CallPicture session={session} isMirrored={isMirrored} />
      ) : (
        <div className="call-stage">
          {figure}
          {fan}
          {cipher}
        </div>
      )}
      {Invite && isInviting && state === 'active' && (
        <Invite session={session} onClose={() => setInviting(false)} />
      )}
      {isReportOpen && !isEnded && <CallReportPanel onClose={() => setReportOpen(false)} />}
      {!isEnded && <CallTools session={session} />}
    </ModalCard>
  );
}
