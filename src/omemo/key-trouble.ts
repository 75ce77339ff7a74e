/** The keys themselves fail, so no message, device or contact is to blame. */
export abstract class KeyTrouble extends Error {
  /** What the user reads. */
  abstract readonly advice: string;
}

/** The latest keys are in no durable place, so nothing that was done with them may be used. */
export class KeysNotSaved extends KeyTrouble {
  override readonly advice = 'Не удалось сохранить ключи. Проверьте, есть ли место на диске.';

  constructor() {
    super('OMEMO durable store is unavailable');
  }
}

/** There are keys, or there have been, and they can't be read: no reason to make new ones. */
export class KeysUnreadable extends KeyTrouble {
  override readonly advice =
    'Не удалось открыть ключи шифрования. Сообщения сохранены, отправка защищена.';

  constructor(
    text: string,
    /** What is stored is wrong in itself. Otherwise it only can't be had at the moment. */
    readonly isDamaged: boolean,
  ) {
    super(text);
  }
}
