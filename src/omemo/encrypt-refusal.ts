export type EncryptFailReason = 'not_ready' | 'no_trusted' | 'no_devices' | 'no_session' | 'error';

/** Nothing was encrypted, and so nothing may be sent. The message is for the user. */
export class EncryptRefusal extends Error {
  constructor(
    readonly reason: EncryptFailReason,
    text: string,
  ) {
    super(text);
  }
}
