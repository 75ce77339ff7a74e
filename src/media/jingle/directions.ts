import type { MediaDescription } from 'sdp-transform';

/** Who began the session, and who answered. */
export type JingleRole = 'initiator' | 'responder';
export type Senders = 'both' | 'initiator' | 'responder' | 'none';
export type Direction = NonNullable<MediaDescription['direction']>;

export const otherRole = (role: JingleRole): JingleRole =>
  role === 'initiator' ? 'responder' : 'initiator';

/** SDP says what its author does, Jingle which side sends. */
export function sendersFromDirection(direction: string | undefined, author: JingleRole): Senders {
  if (direction === 'inactive') return 'none';
  if (direction === 'sendonly') return author;
  return direction === 'recvonly' ? otherRole(author) : 'both';
}

export function directionFromSenders(senders: string | undefined, author: JingleRole): Direction {
  if (senders === 'none') return 'inactive';
  if (senders !== 'initiator' && senders !== 'responder') return 'sendrecv';
  return senders === author ? 'sendonly' : 'recvonly';
}

/** An answer can't send what the offer doesn't receive, nor the other way round. */
export function answerDirection(answer: string, offer: string): Direction {
  const sends = sending(answer) && receiving(offer);
  const receives = receiving(answer) && sending(offer);
  if (sends) return receives ? 'sendrecv' : 'sendonly';
  return receives ? 'recvonly' : 'inactive';
}

const sending = (direction: string) => direction === 'sendrecv' || direction === 'sendonly';
const receiving = (direction: string) => direction === 'sendrecv' || direction === 'recvonly';

export function sendsUnder(senders: string | undefined, role: JingleRole): boolean {
  return senders === undefined || senders === 'both' || senders === role;
}

/** Somebody always may: "none" would take the picture's room away. */
export function sendersFor(own: JingleRole, ownSends: boolean, peerSends: boolean): Senders {
  if (ownSends) return peerSends ? 'both' : own;
  return otherRole(own);
}
