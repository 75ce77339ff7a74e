import { type DragEvent, useRef, useState } from 'react';
import { filesFromDataTransfer } from './stage-files';

/** Takes files that are dropped on an element, and says while they hover over it. */
export function useFileDrop(onFiles: (files: File[]) => void) {
  const [isOver, setIsOver] = useState(false);
  /** The next part of the element is entered before the last one is left. */
  const lastEntered = useRef<EventTarget>(null);

  function end(): void {
    lastEntered.current = null;
    setIsOver(false);
  }

  const dropEvents = {
    onDragEnter: forFiles(({ target }) => {
      lastEntered.current = target;
      setIsOver(true);
    }),
    onDragOver: forFiles(({ dataTransfer }) => {
      dataTransfer.dropEffect = 'copy';
    }),
    onDragLeave: forFiles(({ target }) => {
      if (target === lastEntered.current) end();
    }),
    onDrop: forFiles(({ dataTransfer }) => {
      end();
      onFiles(filesFromDataTransfer(dataTransfer));
    }),
  };
  return { isOver, dropEvents };
}

/** What isn't a file, such as a marked text, is left to the element below the pointer. */
function forFiles(handle: (event: DragEvent) => void) {
  return (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.stopPropagation();
    handle(event);
  };
}
