import type { XmlElement } from '../chats/stanza';
import { ownValue } from '../common/record';
import { Failure, type FailureCode } from '../platform/failure';

/** The conditions of RFC 6120, 8.3.3, and what people hear of each. */
const CONDITIONS = {
  'bad-request': 'refused',
  conflict: 'refused',
  'feature-not-implemented': 'refused',
  forbidden: 'not_allowed',
  gone: 'not_found',
  'internal-server-error': 'refused',
  'item-not-found': 'not_found',
  'jid-malformed': 'not_found',
  'not-acceptable': 'refused',
  'not-allowed': 'not_allowed',
  'not-authorized': 'not_allowed',
  'policy-violation': 'server_busy',
  'recipient-unavailable': 'refused',
  redirect: 'refused',
  'registration-required': 'not_allowed',
  'remote-server-not-found': 'not_found',
  'remote-server-timeout': 'other_server_silent',
  'resource-constraint': 'server_busy',
  'service-unavailable': 'refused',
  'subscription-required': 'not_allowed',
  'undefined-condition': 'refused',
  'unexpected-request': 'refused',
} as const satisfies Record<string, FailureCode>;

type StanzaCondition = keyof typeof CONDITIONS;

/** The server, or whoever was asked, has answered that it won't. */
export class StanzaRefusal extends Failure {
  override readonly name = 'StanzaRefusal';
  /** What the other side calls in no standard way is "undefined-condition". */
  readonly condition: StanzaCondition;

  constructor(
    condition: string,
    /** The same may be granted a little later. */
    readonly isPassing = false,
    message: string = condition,
    /** The `error` of the answer, which may say more. */
    readonly element?: XmlElement,
  ) {
    const known = isCondition(condition) ? condition : 'undefined-condition';
    super(CONDITIONS[known], '', message);
    this.condition = known;
  }
}

function isCondition(name: string): name is StanzaCondition {
  return ownValue(CONDITIONS, name) !== undefined;
}
