import { Failure, type FailureCode } from '../platform/failure';

export type EncryptFailReason = 'not_ready' | 'no_trusted' | 'no_devices' | 'no_session' | 'error';

/** Nothing was encrypted, and so nothing may be sent. */
export class EncryptRefusal extends Failure {
  constructor(
    readonly reason: EncryptFailReason,
    code: FailureCode,
    detail?: string,
  ) {
    super(code, detail);
  }
}
