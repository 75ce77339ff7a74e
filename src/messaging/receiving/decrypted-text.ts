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
import { bareJid } from '../../common/jid';
import { isFromRefused } from '../../omemo/refused-device';
import { appLog } from '../../platform/log';
import { sessionGuard } from '../../session/guard';
import type { MediaHeader } from '../files/message-media';
import { messagingPlan } from '../plan';
import { acceptRecoveryReplacement, isAwaited } from '../recovery/accept';
import { handleRecoveryRequest, noteAnswered } from '../recovery/answer';
import { type MessageAction, parseMediaDescriptor, parseMessageAction } from '../sending/payloads';
import type { IncomingStanza } from './incoming-stanza';
import { messageStableId } from './stanza-readers';
import { dropPlaceholder } from './unopened';

/** What a decrypted text means for the message list. */
export interface OpenedText {
  body: string;
  action?: MessageAction;
  media?: MediaHeader;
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
  const { stanza, nick: mucNick } = incoming;
  const origin = { id: stanza.attrs.id, originId: originIdOf(stanza), encrypted: true, mucNick };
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
  { stanza, isGroup, isMine, from, to, me }: IncomingStanza,
  { historyReplay, onControlConsumed }: OpenOptions,
): Promise<null> {
  const [sender, recipient] = isMine ? [me, to] : [from, me];
  if (!isGroup && !isFromRefused(stanza, bareJid(sender))) {
    try {
      const { sealedInvitation } = messagingPlan;
      const taken = sealedInvitation.map((take) => take(text, sender, recipient, historyReplay));
      await Promise.all(taken);
      dropPlaceholder(isMine ? to : from, { id: messageStableId(stanza), mine: isMine });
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
  { stanza, isGroup, isMine, from, to, me }: IncomingStanza,
  { historyReplay, onControlConsumed, deferReplacement }: OpenOptions,
): Promise<OpenedText | null> {
  const content = readRecoveryContent(text);
  if (!content) return null;
  // Its words would stand where those of another device are missing, and theirs would come too late.
  if (!isGroup && isFromRefused(stanza, isMine ? me : from)) {
    onControlConsumed();
    return null;
  }
  const isReplacement = content.type === 'replacement';
  if (isReplacement && !isGroup && !isMine && deferReplacement) {
    const guard = sessionGuard();
    const isExpected = await isAwaited(from, content.messageId);
    if (guard.current() && (!isExpected || deferReplacement())) onControlConsumed();
    return null;
  }
  onControlConsumed();
  if (isGroup) return null;
  if (isMine) {
    if (isReplacement) noteAnswered(to, content.messageId);
    return null;
  }
  if (!isReplacement) {
    if (!historyReplay) handleRecoveryRequest(from, content);
    return null;
  }
  const isAccepted = await acceptRecoveryReplacement(from, content);
  return isAccepted ? { body: content.body, media: content.media, replacement: content } : null;
}
