/*
 * Lets the user pick a film by file or by link and hands it to the open cabin's film object. The
 * upload in the store decides what is shown: while there is one, its progress replaces both ways
 * in, so no second film can be started from here.
 */
import { type FormEvent, useState } from 'react';
import { Button } from '../../../kit/Button';
import { TextField } from '../../../kit/TextField';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { useFilm } from '../store';

const FILM_FILES = 'video/*,.mp4,.webm,.m4v,.mov';

/** Where a film comes from. */
export function ChooseFilm() {
  const isUploading = useFilm(({ upload }) => upload !== null);
  return (
    <div className="film-choice">
      <h3>Что посмотрим?</h3>
      {isUploading ? (
        <Upload />
      ) : (
        <>
          <Button kind="primary" icon="video" onClick={chooseFile}>
            Свой файл
          </Button>
          <p>
            Свой файл шифруется на устройстве – до 100 МБ. Для большего фильма используйте показ
            экрана. По внешней ссылке видео видит его владелец.
          </p>
          <LinkForm />
          <p>
            Свой файл или прямая https-ссылка. AC3 и DTS обычно без звука. Страницу в браузере
            смотрите показом экрана, режим «Кино».
          </p>
        </>
      )}
    </div>
  );
}

function LinkForm() {
  const [link, setLink] = useState('');
  const [isOpening, setOpening] = useState(false);
  async function open(event: FormEvent) {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault();
    // Disables the button while the link is being opened, so a second press doesn't open it again.
    setOpening(true);
    await attempt(() => musicRoomManager.film?.open(link));
    setOpening(false);
  }
  return (
    <form onSubmit={(event) => void open(event)}>
      <TextField
        type="url"
        aria-label="Ссылка на свой фильм"
        placeholder="https://"
        value={link}
        onChange={({ target }) => setLink(target.value)}
      />
      <Button type="submit" disabled={isOpening || link.trim() === ''}>
        {isOpening ? 'Включаем…' : 'Включить у всех'}
      </Button>
    </form>
  );
}

function Upload() {
  // Without an upload these fall back to an empty name and 0. Zero reads as still encrypting: at 0
  // the text speaks of encrypting, from the first progress on, say 1, of sending.
  const { name = '', percent = 0 } = useFilm(({ upload }) => upload) ?? {};
  return (
    <>
      <p className="film-name">{name}</p>
      <progress className="film-fetched" aria-label="Отправляем фильм" max={100} value={percent} />
      <p role="status">
        {percent > 0 ? `Отправляем зашифрованным: ${percent} %` : 'Шифруем на устройстве…'}
      </p>
      <Button onClick={() => musicRoomManager.film?.cancelUpload()}>Отменить</Button>
    </>
  );
}

/**
 * Call it straight from a click: browsers open the file dialog only in answer to the user. The
 * input is made anew for each choice and never put into the page.
 */
function chooseFile(): void {
  const input = document.createElement('input');
  // The list only filters what the dialog offers. The user can still pick something else, so the
  // type isn't settled here.
  Object.assign(input, { type: 'file', accept: FILM_FILES });
  input.addEventListener('change', () => {
    const [file] = input.files ?? [];
    if (file) void attempt(() => musicRoomManager.film?.openFile(file));
  });
  input.click();
}
