import { type DragEvent, useState } from 'react';
import { sendDeskFiles } from '../desk-actions';

/** For an element on which files may be dropped, to be sent to the other side. */
export function useFileDrop(className: string) {
  const [isOver, setOver] = useState(false);
  return {
    className: isOver ? `${className} drop` : className,
    onDragOver(event: DragEvent) {
      if (!event.dataTransfer.types.includes('Files')) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
    },
    onDrop(event: DragEvent) {
      event.preventDefault();
      setOver(false);
      void sendDeskFiles(event.dataTransfer.files);
    },
  };
}
