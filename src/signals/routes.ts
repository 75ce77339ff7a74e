import { NS, type XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import { appLog } from '../platform/log';
import { runSteps, type Steps } from '../platform/steps';
import { unwrapCarbon } from '../session/carbons';
import { sessionGuard } from '../session/guard';
import type { IqRequestRoute, StanzaRoute } from '../session/plan';
import { refusal } from '../session/refusal';
import { isTaken } from '../session/router';
import { getLocalJid } from '../session/runtime';
import { CALL_SIGNAL_NS } from './kinds';
import { CONTROL_NS } from './sealed-control';
import { callSignalReply, openCallSignal, sealedControls } from './sealing';

/** Who is offered what came sealed, once it is open. */
export const signalsPlan = {
  controls: [] as readonly StanzaRoute[],
  calls: [] as readonly StanzaRoute[],
  /** A control that this device can't open. */
  unopened: [] as Steps<[message: XmlElement]>,
};

/**
 * Takes messages whose real content is sealed, opens them and offers what was in them. Carbons that
 * are not valid end here too, so no route behind this one sees a forged copy. Reactions change
 * messages, so they go the way of messages, which knows their order and their archive.
 */
export function takeSealedControl(stanza: XmlElement): boolean {
  const isCarbon = stanza.getChild('received', NS.CARBONS) ?? stanza.getChild('sent', NS.CARBONS);
  const carbon = isCarbon ? unwrapCarbon(stanza, ownJid()) : null;
  if (isCarbon && !carbon) return true;
  const message = carbon?.message ?? stanza;
  const control = message.getChild('control', CONTROL_NS);
  if (!control || control.attrs.kind === 'reactions') return false;
  // What the own other devices send isn't for this one.
  if (carbon?.direction !== 'sent') void open(message);
  return true;
}

/** Answers requests that carry sealed call signals. */
export const sealedCallRequest: IqRequestRoute = {
  type: 'set',
  xmlns: CALL_SIGNAL_NS,
  name: 'call',
  async answer(iq) {
    let opened: XmlElement;
    try {
      opened = await openCallSignal(iq);
    } catch (error) {
      appLog.warn('call', 'encrypted call signaling rejected', error);
      return refusal('not-authorized');
    }
    if (!isTaken(signalsPlan.calls, opened)) return refusal('item-not-found');
    return callSignalReply(opened).catch((error) => {
      appLog.warn('call', 'call signal not answered', error);
      return refusal('internal-server-error');
    });
  },
};

async function open(message: XmlElement): Promise<void> {
  const guard = sessionGuard();
  try {
    const opened = await sealedControls.openControl(message);
    if (opened && guard.current()) isTaken(signalsPlan.controls, opened);
  } catch (error) {
    appLog.warn('omemo', 'unauthenticated custom control rejected', error);
    void runSteps(signalsPlan.unopened, message);
  }
}

function ownJid(): string {
  return getLocalJid() ?? useSession.getState().jid ?? '';
}
