import { useEffect, useRef } from 'react';
import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { useNavigation } from '../parts/navigation';
import { stageFiles } from './stage-files';

const ATTACH_EVENT = 'ruredazidar:composer-attach';

/** Lets the user choose files for the open chat. A phone's composer has no room for the button. */
export function requestComposerAttach(): void {
  window.dispatchEvent(new Event(ATTACH_EVENT));
}

/** The way to the system's file chooser. */
export function AttachButton({ to }: { to: BareJid }) {
  const chooserRef = useRef<HTMLInputElement>(null);
  const isPhone = useNavigation((navigation) => navigation.isPhone);
  useEffect(() => {
    const choose = () => chooserRef.current?.click();
    window.addEventListener(ATTACH_EVENT, choose);
    return () => window.removeEventListener(ATTACH_EVENT, choose);
  }, []);
  return (
    <>
      {!isPhone && <IconButton title="Файл" icon="attach" onClick={requestComposerAttach} />}
      <input
        ref={chooserRef}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          stageFiles(to, [...(currentTarget.files ?? [])]);
          // The same file may be chosen once more.
          currentTarget.value = '';
        }}
      />
    </>
  );
}
