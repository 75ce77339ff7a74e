import { useEffect, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { sendVideoNoteMessage } from '../../messaging/sending/send-file';
import { returnToComposer } from '../parts/focus';
import { useNavigation } from '../parts/navigation';
import { VideoNoteRecorder } from './VideoNoteRecorder';

const RECORD_EVENT = 'orvanta-record-video-note';

/** Opens the camera for the open chat. A phone's microphone button leads here. */
export function requestVideoNote(): void {
  window.dispatchEvent(new Event(RECORD_EVENT));
}

/** The composer's way to a video note. */
export function VideoNoteButton({ to }: { to: BareJid }) {
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const open = () => setOpen(true);
    window.addEventListener(RECORD_EVENT, open);
    return () => window.removeEventListener(RECORD_EVENT, open);
  }, []);
  function close(): void {
    setOpen(false);
    returnToComposer();
  }
  return (
    <>
      {!isPhone && (
        <IconButton title="Кака: записать видео-ноту" icon="poop" onClick={requestVideoNote} />
      )}
      {isOpen && (
        <VideoNoteRecorder
          onClose={close}
          onRecorded={(film) => {
            close();
            sendVideoNoteMessage(to, film);
            window.dispatchEvent(new Event('oc-scroll-bottom'));
          }}
        />
      )}
    </>
  );
}
