import { useEffect, useRef } from 'react';
import { followHands } from '../desk/hands';
import { sendDeskInput, shareClipboardNow } from '../desk-actions';
import { tellAtDesk, useDeskState, useLinkSession } from '../state';
import './DeskPicture.css';

/** The screen of the computer that is seen, on either side. */
export function DeskPicture({ isOwn = false }: { isOwn?: boolean }) {
  const video = useRef<HTMLVideoElement>(null);
  const picture = useDeskState((desk) => desk.picture);
  const isControlled = useDeskState((desk) => desk.control === 'on');
  const isLost = useLinkSession((session) => session.lost);
  const isMoved = !isOwn && isControlled && !isLost;

  useEffect(() => {
    const player = video.current;
    if (!player || !picture) return;
    player.srcObject = new MediaStream([picture]);
    // Refused when another picture comes at once.
    player.play().catch(() => {});
    return () => {
      player.srcObject = null;
    };
  }, [picture]);

  useEffect(() => {
    const player = video.current;
    if (!player || !isMoved) return;
    // Keys go there from now on, unless somebody is writing.
    const { activeElement, body } = player.ownerDocument;
    if (activeElement === body) player.focus({ preventScroll: true });
    return followHands(player, sendDeskInput);
  }, [isMoved]);

  return (
    <video
      ref={video}
      className={isMoved ? 'desk-picture moved' : 'desk-picture'}
      aria-label={isOwn ? 'Что видит собеседник' : 'Экран компьютера'}
      muted
      playsInline
      tabIndex={isOwn ? -1 : 0}
      onFocus={shareClipboardNow}
      // Else a press would do nothing, and nobody would know why.
      onPointerDown={() => {
        if (!isOwn && !isControlled) tellAtDesk('Управление на компьютере выключено.');
      }}
      // The right button, too, is meant for the other computer.
      onContextMenu={(event) => event.preventDefault()}
    />
  );
}
