import { bareJid } from '../common/jid';
import { OMEMO_UI_HINT } from '../omemo/recognise';
import { appLog } from '../platform/log';
import { useSession } from '../session/store';
import type { ChatMessage } from '../session/types';
import type { IncomingStanza } from './incoming-stanza';
import { neighbours } from './neighbours';
import { messageStableId } from './stanza-readers';

const DEVICE_APPROVAL = 'device-approval:';

interface UnopenedOptions {
  historyReplay?: boolean;
  onControlConsumed?: () => void;
}

/**
 * What people read in place of a message that did not open, or null when they need not know of it.
 * It also starts what may bring the message back.
 */
export function unopenedBody(incoming: IncomingStanza, options: UnopenedOptions): string | null {
  const { encryption } = neighbours;
  const { from, author, isMine, isSilent, isGroup } = incoming;
  const wasSpent = encryption.consumeDecryptWasSpent(incoming.stanza);
  if (isSilent || isMine || options.historyReplay) return null;
  const stored = useSession.getState().findMessage(from, messageStableId(incoming.stanza));
  if (wasSpent && stored && !stored.omemoError) {
    // The archive repeats a message that was read before.
    options.onControlConsumed?.();
    return null;
  }

  const hint = encryption.getDecryptFailHint(author ?? from);
  if (hint) appLog.warn('omemo', 'не открылось сообщение', { from, hint });
  if (hint?.startsWith(DEVICE_APPROVAL)) {
    return `🔒 ${hint.slice(DEVICE_APPROVAL.length).trim()} Откройте «Устройства OMEMO».`;
  }
  if (!isGroup && !wasSpent && !isWaitingFor(incoming, stored)) {
    encryption.maybeAutoRepair(from).catch((error) => {
      appLog.warn('omemo', 'session not repaired', error);
    });
  }
  return OMEMO_UI_HINT;
}

/** The message didn't open because nothing could, so it may well open later. */
export function isWithoutKeys({ omemoError }: ChatMessage): boolean {
  return omemoError === true && neighbours.encryption.getDeviceId() === null;
}

/** The sender was asked to send this very message again, which repairs the session as well. */
function isWaitingFor({ stanza, from, me }: IncomingStanza, stored?: ChatMessage): boolean {
  const isFailed =
    stored?.omemoError &&
    !stored.retracted &&
    !stored.mine &&
    bareJid(stored.from) === from &&
    bareJid(stored.to) === me;
  const message: ChatMessage = isFailed
    ? stored
    : {
        id: messageStableId(stanza),
        from,
        to: me,
        body: OMEMO_UI_HINT,
        ts: 0,
        mine: false,
        omemoError: true,
      };
  return neighbours.recovery.getMessageRecoveryState(message) === 'waiting';
}
