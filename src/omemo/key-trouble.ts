/** The latest keys are in no durable place, so nothing that was done with them may be used. */
export class KeysNotSaved extends Error {
  override readonly name = 'KeysNotSaved';

  constructor() {
    super('OMEMO durable store is unavailable');
  }
}

/** There are keys, or there have been, and they can't be read: no reason to make new ones. */
export class KeysUnreadable extends Error {
  override readonly name = 'KeysUnreadable';

  constructor(
    text: string,
    /** What is stored is wrong in itself. Otherwise it only can't be had at the moment. */
    readonly isDamaged: boolean,
  ) {
    super(text);
  }
}

export const KEYS_NOT_SAVED = 'Не удалось сохранить ключи. Проверьте, есть ли место на диске.';
