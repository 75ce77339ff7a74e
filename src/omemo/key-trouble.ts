/** The latest keys are in no durable place, so nothing that was done with them may be used. */
export class KeysNotSaved extends Error {
  override readonly name = 'KeysNotSaved';

  constructor() {
    super('OMEMO durable store is unavailable');
  }
}

export const KEYS_NOT_SAVED = 'Не удалось сохранить ключи. Проверьте, есть ли место на диске.';
