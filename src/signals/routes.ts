import { serverNow } from '../chats/server-clock';
import { NS, type XmlElement } from '../chats/stanza';
import { useSession } from '../chats/store';
import { mayHearOfUser } from '../chats/unanswered';
import { bareJid } from '../common/jid';
import { appLog } from '../platform/log';
import { runSteps, type Steps } from '../platform/steps';
import { unwrapCarbon } from '../session/carbons';
import { sessionGuard } from '../session/guard';
import type { IqRequestRoute, StanzaRoute } from '../session/plan';
import { refusal } from '../session/refusal';
import { isTaken } from '../session/router';
import { getLocalJid } from '../session/runtime';
import {
  CALL_SIGNAL_NS,
  CONTROL_NS,
  type ControlKind,
  changesMessages,
  isBareControl,
  isControlKind,
} from './kinds';
import { callSignals, sealedControls } from './sealing';

/**
 * Gets a message that holds the sealed element alone, how long ago that was sealed, by which device, and
 * whether it was opened before.
 */
type TakeControl = (
  message: XmlElement,
  ageMs: number,
  deviceId: number,
  isRepeated: boolean,
) => void;

interface SignalsPlan {
  /** Who takes each kind of control. */
  controls: Partial<Record<ControlKind, TakeControl>>;
  /** Offered the signal of a call, until one takes it. */
  calls: readonly StanzaRoute[];
  /** A control that this device can't open. */
  unopened: Steps<[message: XmlElement]>;
}

/** Who is told of what came sealed, once it is open. There is no other way to hear of it. */
export const signalsPlan: SignalsPlan = { controls: {}, calls: [], unopened: [] };

/** Words of lost devices that are being opened. What such a device has written after that waits, and stays locked. */
export const lossesUnderWay = new Set<Promise<void>>();

/**
 * Takes messages whose real content is sealed, opens them and offers what was in them. Carbons that
 * are not valid end here too, so no route behind this one sees a forged copy; and so does whatever
 * should have come sealed. What changes messages goes their way, which knows their order and their
 * archive.
 */
export function takeSealedControl(stanza: XmlElement): boolean {
  const isCarbon = stanza.getChild('received', NS.CARBONS) ?? stanza.getChild('sent', NS.CARBONS);
  const carbon = isCarbon ? unwrapCarbon(stanza, ownJid()) : null;
  if (isCarbon && !carbon) return true;
  const message = carbon?.message ?? stanza;
  if (message.getChildElements().some(isBareControl)) return true;
  const control = message.getChild('control', CONTROL_NS);
  if (!control) return false;
  const { kind } = control.attrs;
  if (isControlKind(kind) && changesMessages(kind)) return false;
  // What the own other devices send to others isn't for this one; nor is what it has sealed itself, which
  // comes back from the own account.
  if (carbon?.direction !== 'sent' && message.attrs.from !== getLocalJid()) {
    const opening = open(message);
    // In a group it may have to wait until its writer is known, and nobody says it there.
    if (kind === 'devices' && message.attrs.type === 'chat') {
      lossesUnderWay.add(opening);
      void opening.finally(() => lossesUnderWay.delete(opening));
    }
  }
  return true;
}

/** Answers requests that carry sealed call signals. */
export const sealedCallRequest: IqRequestRoute = {
  type: 'set',
  xmlns: CALL_SIGNAL_NS,
  name: 'call',
  async answer(iq) {
    // A refusal would tell a stranger that this device is on.
    const refuse = (why: string) =>
      mayHearOfUser(bareJid(iq.attrs.from ?? '')) ? refusal(why) : undefined;
    let opened: XmlElement;
    try {
      opened = await callSignals.open(iq);
    } catch (error) {
      appLog.warn('call', 'encrypted call signaling rejected', error);
      return refuse('not-authorized');
    }
    if (!isTaken(signalsPlan.calls, opened)) return refuse('item-not-found');
    return callSignals.reply(opened).catch((error) => {
      appLog.warn('call', 'call signal not answered', error);
      return refusal('internal-server-error');
    });
  },
};

async function open(message: XmlElement): Promise<void> {
  const guard = sessionGuard();
  const control = await sealedControls.openControl(message).catch((error) => {
    appLog.warn('omemo', 'unauthenticated custom control rejected', error);
    void runSteps(signalsPlan.unopened, message);
    return null;
  });
  if (!control || !guard.current()) return;
  const { kind, message: opened, issuedAt, deviceId, isRepeated } = control;
  try {
    signalsPlan.controls[kind]?.(opened, serverNow() - issuedAt, deviceId, isRepeated);
  } catch (error) {
    appLog.error('msg', 'control handler crashed', error);
  }
}

function ownJid(): string {
  return getLocalJid() ?? useSession.getState().jid ?? '';
}
