import { cutText, givenName } from '../../common/text';
import { Failure } from '../../platform/failure';
import { StanzaRefusal } from '../../session/stanza-refusal';
import { formatMegabytes } from './file-size';

const LONGEST_REASON = 120;

export class UploadError extends Failure {
  override readonly name = 'UploadError';

  constructor(
    message: string,
    /** The same file is refused at every further try. */
    readonly permanent = false,
    /** The server has answered, and may well take another file. */
    readonly isRefusal = permanent,
  ) {
    super('file_not_sent', message);
  }
}

/** What a refused request for a place says; null when it says nothing about this file. */
export function uploadErrorFromIq(failure: unknown): UploadError | null {
  if (!(failure instanceof StanzaRefusal)) return null;
  const { condition, element } = failure;
  const tooLarge = element?.getChildElements().find((child) => child.is('file-too-large'));
  if (tooLarge) {
    const limit = Number(tooLarge.getChildText('max-file-size'));
    if (!(limit > 0)) return new UploadError('Сервер считает файл слишком большим.', true);
    const accepted = `Сервер принимает файлы до ${formatMegabytes(limit)}`;
    return new UploadError(`${accepted}. Этот больше – сожмите или отправьте ссылкой.`, true);
  }
  // Most servers explain themselves in English, which is no help here. What others say isn't said in the
  // application's own voice.
  const text = cutText(givenName(element?.getChildText('text') ?? ''), LONGEST_REASON);
  const reason = /[а-яё]/i.test(text) ? `Сервер отказал: «${text}»` : '';
  if (condition === 'not-acceptable') {
    return new UploadError(reason || 'Сервер отказался принимать этот файл.', true);
  }
  if (condition === 'not-allowed' || condition === 'forbidden') {
    return new UploadError(reason || 'Загрузка файлов запрещена сервером.', true);
  }
  // The account's share of this day is used up, or the server's disk is full.
  if (condition === 'resource-constraint') {
    const words = reason || 'Сервер пока не берёт больше файлов. Файл уйдёт сам позже.';
    return new UploadError(words, false, true);
  }
  return null;
}
