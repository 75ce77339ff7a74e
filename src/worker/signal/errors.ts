/**
 * What can go wrong between two devices. The worker reports "<code>: <message>", and the page
 * decides by that text whether a session is worth a second try.
 */
export type SignalErrorCode =
  | 'InvalidBundle'
  | 'InvalidMessage'
  /** The message's key was used already, or was dropped as too old. */
  | 'MessageCounterError'
  /** The text was opened before, as another message. */
  | 'RepeatedMessage'
  | 'NoSession';

export class SignalError extends Error {
  override readonly name: SignalErrorCode;

  constructor(code: SignalErrorCode, message: string) {
    super(message);
    this.name = code;
  }
}
