import { Failure } from '../platform/failure';
import { SaslError } from './sasl/types';

/** The server could not check the password just now; it says nothing about the password. */
const PASSING_CONDITIONS = ['temporary-auth-failure', 'aborted', 'no-resources', 'other-error'];
const REFUSED_CONDITIONS = ['not-authorized', 'account-disabled', 'credentials-expired'];

/** Whether trying again with the same login is useless. */
export function isAuthFailure(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const condition = conditionOf(error);
  if (PASSING_CONDITIONS.includes(condition)) return false;
  // What is thrown here may quote a server that knows other ways to log in.
  const message = error instanceof Failure ? '' : error.message.toLowerCase();
  return (
    error instanceof SaslError ||
    REFUSED_CONDITIONS.includes(condition) ||
    message.includes('not-authorized') ||
    message.includes('sasl')
  );
}

/** The same in words for the user, where a server ends or refuses the connection. */
export function connectionFailure(error: unknown): unknown {
  if (isAuthFailure(error)) return new Failure('login_refused');
  const condition = conditionOf(error);
  if (!(error instanceof Error) || error instanceof Failure || !condition) return error;
  // Prosody shows no way in over an open line, as it sees one behind a proxy.
  if (error.message.includes('No stream features')) return new Failure('line_not_trusted');
  if (PASSING_CONDITIONS.includes(condition)) return new Failure('login_unchecked');
  return new Failure(condition === 'host-unknown' ? 'domain_unknown' : 'line_ended');
}

/** What a server calls its reason, also when it ends the connection; else an empty text. */
export function conditionOf(error: unknown): string {
  const isNamed = error instanceof Error && 'condition' in error;
  return isNamed ? String(error.condition).toLowerCase() : '';
}
