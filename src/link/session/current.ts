import { newStanzaId } from '../../chats/stanza';
import type { LinkSignal } from '../signal';
import { type LinkSession, linkRole, NO_SESSION, useLinkSession } from '../state';
import { IncomingTalk, refusalOf, refuse } from './incoming';
import { OutgoingTalk, type Wanted } from './outgoing';

/** The one session of this device. */
let current: OutgoingTalk | IncomingTalk | null = null;
/** Whom the user may want to reach once more, while phase "ask" says so. */
let lost: Wanted | null = null;

export function currentTalk(): OutgoingTalk | IncomingTalk | null {
  return current?.isOver === false ? current : null;
}

export function callOut(wanted: Wanted): void {
  lost = null;
  const onLost = (session: LinkSession) => askAgain(session, wanted);
  current = new OutgoingTalk(newStanzaId('sid'), wanted, onLost);
}

/** Ends it, or the question whether to try once more. */
export async function endCurrent(): Promise<void> {
  lost = null;
  const talk = currentTalk();
  if (talk) await talk.stop();
  else useLinkSession.setState(NO_SESSION);
}

export function lostPeer(): Wanted | null {
  return lost;
}

/** Nothing replaces what is going on, except the same device calling again. */
export function takeHello(hello: LinkSignal): void {
  const talk = currentTalk();
  let isMutual = false;
  if (talk?.isWith(hello)) {
    if (talk.sid === hello.sid || talk.isOutdated(hello)) return;
    talk.end();
  } else if (talk instanceof OutgoingTalk && talk.isFor(hello)) {
    // Both call each other: the lower id stands.
    if (talk.sid < hello.sid) return;
    void talk.leave();
    isMutual = true;
  } else if (talk) {
    refuse(hello);
    return;
  }
  const why = refusalOf(hello);
  if (why) {
    refuse(hello, why);
    return;
  }
  lost = null;
  const again: Wanted = { person: hello.person, numbers: [hello.id], pin: '' };
  current = new IncomingTalk(hello, isMutual, (session) => askAgain(session, again));
}

/** Nobody is there to answer where a computer was visited. */
function askAgain(session: LinkSession, wanted: Wanted): void {
  const { note } = useLinkSession.getState();
  if (linkRole(session) === 'host') {
    useLinkSession.setState({ note: `${note} Сеанс закрыт.` });
    return;
  }
  lost = wanted;
  useLinkSession.setState({ ...session, phase: 'ask', lost: false, note });
}
