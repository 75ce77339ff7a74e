import { useRef } from 'react';
import { Button } from '../../kit/Button';
import { sendDeskFiles } from '../desk-actions';

export function DeskFileButton() {
  const field = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button
        icon="attach"
        className="desk-tool"
        title="Или перетащите файлы в это окно"
        onClick={() => field.current?.click()}
      >
        <span>Послать файл</span>
      </Button>
      <input
        ref={field}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          void sendDeskFiles(target.files ?? []);
          // The same file may be sent once more.
          target.value = '';
        }}
      />
    </>
  );
}
