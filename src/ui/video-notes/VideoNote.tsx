import { useEffectEvent, useLayoutEffect, useRef } from 'react';
import { IconButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import { useListState } from '../parts/list-state';
import { noteOf, showNote, useNoteState } from './note-players';
import './pile.css';
import './VideoNote.css';

interface VideoNoteProps {
  /** Tells the message from all others of the chat. */
  id: string;
  /** The link that the message has, and the one that the page can play. */
  url: string;
  src: string;
  onUnreadable: () => void;
}

/** A short film of somebody, in the shape that all of them have. A press plays and pauses it. */
export function VideoNote({ id, url, src, onUnreadable }: VideoNoteProps) {
  const rowRef = useRef<HTMLSpanElement>(null);
  const { isPlaying } = useNoteState(id);
  const giveUp = useEffectEvent(onUnreadable);
  // The film leaves its row before the row leaves the page, and so plays on.
  useLayoutEffect(() => {
    const row = rowRef.current;
    return row ? showNote(id, { url, src, onUnreadable: () => giveUp() }, row) : undefined;
  }, [id, url, src]);
  const title = isPlaying ? 'Пауза' : 'Смотреть';
  return (
    <>
      <button
        type="button"
        className="pile video-note"
        title={title}
        aria-label={title}
        onClick={() => void noteOf(id)?.toggle()}
      >
        <span ref={rowRef} className="pile-inside" />
        {!isPlaying && <Icon name="play" size={24} />}
      </button>
      <IconButton
        className="video-note-open"
        size="small"
        title="Открыть больше"
        icon="fullscreen"
        onClick={() => useListState.setState({ theatreNote: id })}
      />
    </>
  );
}
