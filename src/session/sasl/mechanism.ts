import { Failure } from '../../platform/failure';
import { ScramMechanism } from './scram';
import type { SaslCredentials, SaslMechanism } from './types';

type Mechanism = 'PLAIN' | 'ANONYMOUS' | 'SCRAM-SHA-1' | 'SCRAM-SHA-256';

/** In the order of preference. */
const MECHANISMS: readonly Mechanism[] = ['PLAIN', 'ANONYMOUS', 'SCRAM-SHA-1', 'SCRAM-SHA-256'];

/**
 * Picks how to log in. An account never becomes an anonymous guest, and over a line that others may
 * listen to, the password stays here when the server lets it.
 */
export function chooseMechanism(
  offered: readonly string[],
  credentials: SaslCredentials,
  service: string,
): SaslMechanism {
  const isGuest = !credentials.username && !credentials.password;
  if (isGuest) return createMechanism('ANONYMOUS');
  const order = canBeOverheard(service) ? MECHANISMS.toReversed() : MECHANISMS;
  const name = order.find((known) => known !== 'ANONYMOUS' && offered.includes(known));
  if (name) return createMechanism(name);
  const server = offered.join(', ') || 'none';
  const message = `No compatible mechanism (server: ${server}; client: ${MECHANISMS.join(', ')})`;
  throw new Failure('no_mechanism', '', message);
}

function createMechanism(name: Mechanism): SaslMechanism {
  if (name === 'SCRAM-SHA-1') return new ScramMechanism('SHA-1');
  if (name === 'SCRAM-SHA-256') return new ScramMechanism('SHA-256');
  return {
    name,
    response: ({ username, password }) => (name === 'PLAIN' ? `\0${username}\0${password}` : ''),
    challenge() {},
    finish() {},
  };
}

function canBeOverheard(service: string): boolean {
  const { protocol, hostname } = new URL(service);
  const isLoopback = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
  return protocol === 'ws:' && !isLoopback;
}
