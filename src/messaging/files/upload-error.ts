import { NS, type XmlElement } from '../../chats/stanza';
import { formatMegabytes } from './file-size';

export class UploadError extends Error {
  override name = 'UploadError';
  /** Whether the same file is refused at every further try. */
  readonly permanent: boolean;

  constructor(message: string, permanent = false) {
    super(message);
    this.permanent = permanent;
  }
}

/** What a refused request for a place says; null when it says nothing about this file. */
export function uploadErrorFromIq(failure: unknown): UploadError | null {
  const error = (failure as { element?: XmlElement } | null)?.element;
  if (!error) return null;
  const text = error.getChildText('text');
  const tooLarge = error.getChild('file-too-large', NS.HTTP_UPLOAD) ?? childOf('file-too-large');
  if (tooLarge) {
    const limit = Number(tooLarge.getChildText('max-file-size'));
    if (!(limit > 0)) return new UploadError('Сервер считает файл слишком большим.', true);
    const accepted = `Сервер принимает файлы до ${formatMegabytes(limit)}`;
    return new UploadError(`${accepted}. Этот больше – сожмите или отправьте ссылкой.`, true);
  }
  if (childOf('not-acceptable')) {
    return new UploadError(text || 'Сервер отказался принимать этот файл.', true);
  }
  if (childOf('not-allowed') || childOf('forbidden')) {
    return new UploadError(text || 'Загрузка файлов запрещена сервером.', true);
  }
  return null;

  function childOf(name: string): XmlElement | undefined {
    return error?.getChildElements().find((child) => child.getName() === name);
  }
}
