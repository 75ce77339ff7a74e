import {
  isHiddenServiceBody,
  MESSAGE_ACTION_PREFIX,
  ROOM_INVITE_PREFIX,
} from '../../chats/hidden-bodies';
import { originIdOf } from '../../chats/message-ids';
import {
  MESSAGE_RECOVERY_PREFIX,
  type RecoveryReplacement,
  readRecoveryContent,
} from '../../chats/recovery-content';
import { useSession } from '../../chats/store';
import { messageRecovery } from '../../omemo/recovery';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import { messagingPlan } from '../plan';
import { type MessageAction, parseMediaDescriptor, parseMessageAction } from '../sending/payloads';
import type { IncomingStanza } from './incoming-stanza';

/** What a decrypted text means for the message list. */
export interface OpenedText {
  body: string;
  action?: MessageAction;
  media?: { name: string; mime: string; kind: string };
  replacement?: RecoveryReplacement;
}

export interface OpenOptions {
  historyReplay: boolean;
  /** The stanza held a record between clients, which is dealt with now. */
  onControlConsumed(): void;
  /** Whether a message sent again is taken in later, once the archive page is stored. */
  deferReplacement?(): boolean;
}

/** Reads a decrypted text, and gives records between clients to those they are for. */
export async function openText(
  text: string,
  incoming: IncomingStanza,
  options: OpenOptions,
): Promise<OpenedText | null> {
  if (text.startsWith(MESSAGE_ACTION_PREFIX)) return openAction(text, options);
  if (text.startsWith(ROOM_INVITE_PREFIX)) return openInvite(text, incoming, options);
  if (text.startsWith(MESSAGE_RECOVERY_PREFIX)) return openRecovery(text, incoming, options);
  const { stanza } = incoming;
  const origin = { id: stanza.attrs.id, originId: originIdOf(stanza), encrypted: true };
  if (isHiddenServiceBody(text, origin)) {
    options.onControlConsumed();
    return null;
  }
  const media = parseMediaDescriptor(text);
  return media ? { body: media.body, media } : { body: text };
}

function openAction(text: string, { onControlConsumed }: OpenOptions): OpenedText | null {
  try {
    const action = parseMessageAction(text);
    return action && { body: action.kind === 'edit' ? action.body : '', action };
  } catch (error) {
    appLog.warn('omemo', 'invalid authenticated message action rejected', error);
    onControlConsumed();
    return null;
  }
}

async function openInvite(
  text: string,
  { isGroup, isMine, from, me }: IncomingStanza,
  { historyReplay, onControlConsumed }: OpenOptions,
): Promise<null> {
  if (!isGroup && !isMine) {
    try {
      const { sealedInvitation } = messagingPlan;
      await Promise.all(sealedInvitation.map((take) => take(text, from, me, historyReplay)));
    } catch (error) {
      appLog.warn('room', 'encrypted invitation could not be saved', error);
      return null;
    }
  }
  onControlConsumed();
  return null;
}

async function openRecovery(
  text: string,
  { isGroup, isMine, from, me }: IncomingStanza,
  { historyReplay, onControlConsumed, deferReplacement }: OpenOptions,
): Promise<OpenedText | null> {
  const content = readRecoveryContent(text);
  if (!content) return null;
  if (isGroup || isMine) {
    onControlConsumed();
    return null;
  }
  if (content.type === 'request') {
    onControlConsumed();
    if (!historyReplay) void messageRecovery.handleRecoveryRequest(from, content);
    return null;
  }
  if (deferReplacement) {
    const guard = sessionGuard();
    const isHistoryLoaded = await messageRecovery.waitForMessageRecoveryHistory();
    if (!isHistoryLoaded || !guard.current()) return null;
    const messages = useSession.getState().messagesWith(from);
    const { messageId } = content;
    const isExpected = messageRecovery.hasMessageRecoveryAuthorization(
      me,
      from,
      messageId,
      messages,
    );
    if (!isExpected || deferReplacement()) onControlConsumed();
    return null;
  }
  onControlConsumed();
  const isAccepted = await messageRecovery.acceptRecoveryReplacement(from, content);
  return isAccepted ? { body: content.body, media: content.media, replacement: content } : null;
}
