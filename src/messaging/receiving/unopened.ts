import { isOlderThanDevice, isOlderThanTakeover } from '../../chats/first-look';
import { ROOM_INVITE_ID_PREFIX } from '../../chats/hidden-bodies';
import { isInRoom } from '../../chats/live-rooms';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { ChatMessage, MessageLock } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { APPROVAL_HINTS } from '../../omemo/decrypt-failure';
import { omemoManager } from '../../omemo/manager';
import { encryptedElement, OMEMO_UI_HINT } from '../../omemo/recognise';
import { appLog } from '../../platform/log';
import { noteMissedInvite } from '../recovery/missed-invites';
import type { IncomingStanza } from './incoming-stanza';
import { messageStableId } from './stanza-readers';

const EARLIER =
  '🔒 То, что написано раньше, на этом устройстве не прочесть. Если оно есть на другом вашем, перенесите его оттуда: Параметры → Шифрование.';
const LOCK_TEXTS: Readonly<Record<MessageLock, string>> = {
  new_device: `🔒 ${APPROVAL_HINTS.new_device} Откройте «Устройства OMEMO».`,
  identity_changed: `🔒 ${APPROVAL_HINTS.identity_changed} Откройте «Устройства OMEMO».`,
  sent_away: `🔒 ${APPROVAL_HINTS.sent_away} Если оно снова у него, верните его в меню личного чата с ним: «Устройства OMEMO».`,
  not_sealed:
    '🔒 Попросите собеседника сверить это устройство. После этого новые сообщения откроются и здесь.',
  earlier: EARLIER,
  no_keys: '🔒 Сообщение ждёт ключей шифрования этого устройства.',
};
const NEW_OWN_DEVICE =
  '🔒 Отправлено с другого вашего устройства. Сверьте его отпечаток: Параметры → Шифрование.';
/** Of the account's own messages, sent from its other devices. */
const OWN_LOCK_TEXTS: Readonly<Partial<Record<MessageLock, string>>> = {
  new_device: NEW_OWN_DEVICE,
  identity_changed: NEW_OWN_DEVICE,
  sent_away:
    '🔒 Отправлено с устройства, которое вы убрали из своих. Если оно снова у вас, верните его: Параметры → Шифрование.',
  not_sealed:
    '🔒 Отправлено с другого вашего устройства. Сверьте на нём отпечаток этого, и новые сообщения откроются и здесь.',
  earlier: EARLIER,
};
/** The user's other devices may have opened what this one can't, as after it was restored from a backup. */
export const FROM_OTHER_DEVICE =
  'Если на другом вашем устройстве сообщение открылось, перенесите его оттуда: Параметры → Шифрование → «Получить историю».';
const LOST_TEXT = `🔒 Сообщение не открылось. Попросите отправить его ещё раз. ${FROM_OTHER_DEVICE}`;
const LEFT_BEHIND_TEXT = `🔒 Написано до переезда, и ключ к сообщению остался на старом устройстве. Попросите отправить его ещё раз. ${FROM_OTHER_DEVICE}`;
const OWN_LOST_TEXT =
  '🔒 Отправлено с другого вашего устройства и здесь не открылось. Следующие сообщения откроются.';

interface UnopenedOptions {
  historyReplay?: boolean;
  archiveTs?: number;
  onControlConsumed?: () => void;
}

/**
 * What people read in place of a message that did not open, or null when they need not know of it.
 */
export function readUnopened(
  incoming: IncomingStanza,
  options: UnopenedOptions,
): Pick<ChatMessage, 'body' | 'lock'> | null {
  const { stanza, from, author, isMine, isSilent } = incoming;
  const wasSpent = omemoManager.consumeDecryptWasSpent(stanza);
  if (isSilent) return null;
  const lock = lockOf(incoming, options);
  if (lock === 'not_sealed' && isForOthers(incoming)) {
    options.onControlConsumed?.();
    return null;
  }
  if (isInviteForOthers(incoming, lock)) {
    // The user's other devices open it, and tell this one of the cabin. If there are none, its sender may.
    const { archiveTs: ts = serverNow() } = options;
    if (!isMine && lock === 'not_sealed') {
      noteMissedInvite({ id: messageStableId(stanza), peer: from, ts });
    }
    options.onControlConsumed?.();
    return null;
  }
  if (options.historyReplay && !isForApproval(lock)) return null;
  if (isMine) {
    // No keys will ever open it.
    if (lock === 'earlier') options.onControlConsumed?.();
    const body = lock ? OWN_LOCK_TEXTS[lock] : OWN_LOST_TEXT;
    return body ? { lock, body } : null;
  }
  const stored = useSession.getState().findMessage(from, messageStableId(stanza));
  if (wasSpent && stored && !stored.omemoError) {
    // The archive repeats a message that was read before.
    options.onControlConsumed?.();
    return null;
  }

  const hint = omemoManager.getDecryptFailHint(author ?? from);
  if (hint) appLog.warn('omemo', 'не открылось сообщение', { from, hint });
  if (lock) return { lock, body: LOCK_TEXTS[lock] };
  // Its sender is asked for it once more, but in a room only the next messages are saved.
  const isPassing = incoming.isGroup ? author === null : !wasSpent;
  return { body: isPassing ? OMEMO_UI_HINT : lostText(options.archiveTs) };
}

/**
 * What isn't for the list looked like a message if it did not open at first, and would stand there
 * locked forever. Gives the time when it came first; null for what opened at once.
 */
export function dropPlaceholder(
  peer: BareJid,
  { id, mine, mucNick }: Pick<ChatMessage, 'id' | 'mine' | 'mucNick'>,
): number | null {
  const { findMessage, deleteMessageLocal } = useSession.getState();
  const placeholder = findMessage(peer, id);
  if (!placeholder?.omemoError) return null;
  if (placeholder.mine !== mine || placeholder.mucNick !== mucNick) return null;
  // The user has deleted nothing: somebody else's message of this id may still be on its way.
  deleteMessageLocal(peer, id, { isForgotten: false });
  return placeholder.ts;
}

/** For a message that nothing here will ever open. */
export function lostText(ts = Number.POSITIVE_INFINITY): string {
  return isOlderThanTakeover(ts) ? LEFT_BEHIND_TEXT : LOST_TEXT;
}

/** It opens once the user has let in the sender's device. */
export function isForApproval(lock: MessageLock | undefined): boolean {
  return lock !== undefined && Object.hasOwn(APPROVAL_HINTS, lock);
}

/** One line stands for all that is older than this device; true when the chat has it already. */
export function joinsEarlier(peer: BareJid, message: ChatMessage): boolean {
  if (message.lock !== 'earlier') return false;
  const { replaceMessage } = useSession.getState();
  const line = earlierLine(peer);
  return line !== undefined && replaceMessage(peer, line, message);
}

/** The message didn't open because nothing could, so it may well open later. */
export function isWithoutKeys({ lock }: ChatMessage): boolean {
  return lock === 'no_keys';
}

function lockOf(
  { stanza, from, isGroup }: IncomingStanza,
  { archiveTs }: UnopenedOptions,
): MessageLock | undefined {
  if (omemoManager.getDeviceId() === null) return 'no_keys';
  const lock = omemoManager.getDecryptLock(stanza);
  if (lock !== 'not_sealed' || archiveTs === undefined) return lock;
  const line = earlierLine(from);
  const isOlder = (line && archiveTs <= line.ts) || isOlderThanDevice(archiveTs);
  return isOlder || (isGroup && isFirstVisit(from)) ? 'earlier' : lock;
}

/** The account was no member when it was written. No device of its user was ever meant to open it. */
function isForOthers({ stanza, me, isGroup }: IncomingStanza): boolean {
  const keys = encryptedElement(stanza)?.getChild('header')?.getChildren('key') ?? [];
  const readers = keys.map(({ attrs }) => attrs.jid);
  return isGroup && keys.length > 0 && readers.every((jid) => jid && bareJid(jid) !== me);
}

function isInviteForOthers({ stanza, isGroup }: IncomingStanza, lock?: MessageLock): boolean {
  const isInvite = !isGroup && stanza.attrs.id?.startsWith(ROOM_INVITE_ID_PREFIX) === true;
  return isInvite && (lock === 'not_sealed' || lock === 'earlier');
}

/**
 * A room repeats its last messages to whoever enters it for the first time. What is only missed
 * comes before the account is back in.
 */
function isFirstVisit(room: BareJid): boolean {
  return (
    isInRoom(room) &&
    useSession
      .getState()
      .messagesWith(room)
      .every(({ lock }) => lock === 'earlier')
  );
}

function earlierLine(peer: BareJid): ChatMessage | undefined {
  return useSession
    .getState()
    .messagesWith(peer)
    .findLast(({ lock }) => lock === 'earlier');
}
