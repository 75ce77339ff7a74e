import { SaslError } from './sasl/types';

/** The server could not check the password just now; it says nothing about the password. */
const PASSING_CONDITIONS = ['temporary-auth-failure', 'aborted', 'no-resources', 'other-error'];
const REFUSED_CONDITIONS = ['not-authorized', 'account-disabled', 'credentials-expired'];

/** Whether trying again with the same login is useless. */
export function isAuthFailure(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const condition = conditionOf(error);
  if (PASSING_CONDITIONS.includes(condition)) return false;
  const message = error.message.toLowerCase();
  return (
    error instanceof SaslError ||
    REFUSED_CONDITIONS.includes(condition) ||
    message.includes('not-authorized') ||
    message.includes('sasl')
  );
}

/** Why a login did not come about, for the user. */
export function failureText(error: unknown): string {
  const condition = conditionOf(error);
  if (PASSING_CONDITIONS.includes(condition)) return 'Сервер пока не может проверить пароль';
  if (condition === 'host-unknown') return 'Этот сервер не знает такого домена';
  return error instanceof Error ? error.message : String(error);
}

function conditionOf(error: unknown): string {
  const isNamed = error instanceof Error && 'condition' in error;
  return isNamed ? String(error.condition).toLowerCase() : '';
}
