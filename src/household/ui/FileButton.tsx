import { type ComponentProps, useRef, useState } from 'react';
import { Button } from '../../kit/Button';

interface FileButtonProps extends ComponentProps<typeof Button> {
  /** Names the field for files. */
  label: string;
  accept: string;
  onFile: (file: File) => Promise<unknown>;
}

/** Lets the user choose a file, and rests while it is being read. */
export function FileButton({ label, accept, onFile, ...button }: FileButtonProps) {
  const fieldRef = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  return (
    <>
      <Button {...button} disabled={isBusy} onClick={() => fieldRef.current?.click()} />
      <input
        ref={fieldRef}
        type="file"
        accept={accept}
        aria-label={label}
        hidden
        onChange={async ({ currentTarget }) => {
          const [file] = currentTarget.files ?? [];
          // The same file may be chosen once more.
          currentTarget.value = '';
          if (!file) return;
          setBusy(true);
          await onFile(file);
          setBusy(false);
        }}
      />
    </>
  );
}
