import { Failure } from '../platform/failure';

/** The keys themselves fail, so no message, device or contact is to blame. */
export class KeyTrouble extends Failure {}

/** The latest keys are in no durable place, so nothing that was done with them may be used. */
export class KeysNotSaved extends KeyTrouble {
  constructor() {
    super('keys_not_saved', '', 'OMEMO durable store is unavailable');
  }
}

/** There are keys, or there have been, and they can't be read: no reason to make new ones. */
export class KeysUnreadable extends KeyTrouble {
  constructor(
    message: string,
    /** What is stored is wrong in itself. Otherwise it only can't be had at the moment. */
    readonly isDamaged: boolean,
  ) {
    super('keys_unreadable', '', message);
  }
}

/** The browser doesn't hand out the keys here, however often one tries. */
export class KeysLocked extends KeyTrouble {}
