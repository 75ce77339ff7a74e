import { formatMegabytes } from './file-size';
import { UploadError } from './upload-error';

/** A film may take hours; a line on which nothing moves for so long is dead. */
const SILENCE_LIMIT_MS = 90_000;

/** The server was busy or waited too long, which says nothing about the file. */
const PASSING = [408, 429];

export interface UploadOptions {
  signal?: AbortSignal;
  /** Told whole percents, from 0 to 100. */
  onProgress?(percent: number): void;
}

/** Sends the file; `fetch` would not say how far it is. */
export function putFile(
  url: string,
  file: Blob,
  headers: Headers,
  { signal, onProgress }: UploadOptions,
  silenceLimitMs = SILENCE_LIMIT_MS,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    const abort = () => end(signal?.reason);
    let silence = setTimeout(tooQuiet, silenceLimitMs);

    request.upload.onprogress = ({ loaded, total, lengthComputable }) => {
      clearTimeout(silence);
      silence = setTimeout(tooQuiet, silenceLimitMs);
      if (lengthComputable && total > 0) onProgress?.(Math.round((loaded / total) * 100));
    };
    request.onload = () => end(failureOf(request.status, file.size));
    request.onerror = () => end(new UploadError('Сеть оборвалась'));

    request.open('PUT', url);
    for (const [name, value] of headers) request.setRequestHeader(name, value);
    signal?.addEventListener('abort', abort);
    onProgress?.(0);
    request.send(file);

    function tooQuiet() {
      end(new UploadError('Загрузка файла: таймаут сети. Файл сохранён, попробуем ещё раз'));
    }

    function end(failure: unknown) {
      clearTimeout(silence);
      signal?.removeEventListener('abort', abort);
      if (failure) {
        request.abort();
        reject(failure);
      } else {
        resolve();
      }
    }
  });
}

function failureOf(status: number, size: number): UploadError | null {
  if (status >= 200 && status < 300) return null;
  const text =
    status === 413
      ? `Сервер не принял файл ${formatMegabytes(size)}: слишком большой (413).`
      : `Сервер ответил ${status} на загрузку файла.`;
  return new UploadError(text, status >= 400 && status < 500 && !PASSING.includes(status));
}
