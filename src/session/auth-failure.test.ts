import { expect, it } from 'vitest';
import { errorText, Failure } from '../platform/failure';
import { connectionFailure, isAuthFailure } from './auth-failure';
import { SaslError } from './sasl/types';

it.each([
  [new SaslError('not-authorized'), true],
  [new SaslError('server-not-proven'), true],
  [Object.assign(new Error('Disabled'), { condition: 'account-disabled' }), true],
  [new Error('stream error: not-authorized'), true],
  [new SaslError('temporary-auth-failure', 'SASL backend is down'), false],
  [new Error('Нет связи с сервером'), false],
  [
    new Failure('no_mechanism', '', 'No way to log in: <authentication xmlns="urn:xmpp:sasl:2"/>'),
    false,
  ],
  ['text', false],
])('tells from %s whether the login itself is refused', (error, isRefused) => {
  expect(isAuthFailure(error)).toBe(isRefused);
});

it('explains a fault of the server in the language of the user', () => {
  const fault = connectionFailure(new SaslError('temporary-auth-failure'));
  expect(errorText(fault)).toBe('Сервер пока не может проверить пароль');
});
