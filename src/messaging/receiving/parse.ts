import { isHiddenServiceBody, MESSAGE_ACTION_PREFIX } from '../../chats/hidden-bodies';
import { originIdOf } from '../../chats/message-ids';
import { serverNow } from '../../chats/server-clock';
import { NS, type XmlElement } from '../../chats/stanza';
import type { ChatMessage } from '../../chats/types';
import { type BareJid, bareJid } from '../../common/jid';
import { omemoManager } from '../../omemo/manager';
import { omemoFallbackBody } from '../../omemo/recognise';
import { isFromRefused } from '../../omemo/refused-device';
import { appLog } from '../../platform/log';
import { type SessionGuard, sessionGuard } from '../../session/guard';
import { sealedControls } from '../../signals/sealing';
import { plainMedia, sealedMedia } from '../files/message-media';
import { takeInvitation } from '../rooms/invitations';
import type { MessageChange } from '../sending/payloads';
import { type OpenedText, openText } from './decrypted-text';
import {
  contentOf,
  hasSameAuthor,
  type IncomingStanza,
  readIncomingStanza,
  unopenedStanza,
} from './incoming-stanza';
import { leftOut } from './left-out';
import { hasReactions, isSealedReaction, parseReactions } from './reactions';
import {
  childPreferring,
  hasWaited,
  messageStableId,
  parseRetract,
  stanzaIdsOf,
} from './stanza-readers';
import { readUnopened } from './unopened';

export interface ParseOptions {
  meBare: BareJid;
  /** The stanza is the own account's, whatever its addresses say: a sent carbon. */
  forceMine?: boolean;
  /** The own nick in the room of a group message. */
  mucNick?: string;
  /** A page of a chat's past: nothing is answered, and what does not open is left out. */
  historyReplay?: boolean;
  /** When the server got the message, if not just now. */
  archiveTs?: number;
  /** No archive says that, so it may be the sender's word. */
  isTimeClaimed?: boolean;
  /** Keeps a message that was sent again for later; false when there is no room for it. */
  deferRecoveryReplacement?: (rerun: () => Promise<ParsedMessage | null>) => boolean;
  /** The stanza held a record between clients, so nothing of it is missing from the list. */
  onControlConsumed?: () => void;
}

export interface ParsedMessage {
  msg: ChatMessage;
  /** The message changes an earlier one instead of standing in the list. */
  change?: MessageChange;
  stanzaId?: string;
  /** An own message has waited on another device. */
  hasWaited?: boolean;
  wantsReceipt: boolean;
  fullFrom: string;
}

const NO_MEDIA = { mediaKind: 'text' } as const;

/** A text that opened or came in the clear, or the placeholder of one that did not open. */
type Content = OpenedText & Pick<ChatMessage, 'encrypted' | 'omemoError' | 'lock'>;

/** Turns one message stanza into what the session keeps, or into nothing. It never fails. */
export async function parseChatMessageEl(
  stanza: XmlElement,
  options: ParseOptions,
): Promise<ParsedMessage | null> {
  if (takeInvitation(stanza, options)) {
    options.onControlConsumed?.();
    return null;
  }
  const kind = contentOf(stanza);
  if (kind === 'control') options.onControlConsumed?.();
  if (kind === 'nothing') return null;

  const incoming = readIncomingStanza(stanza, options.meBare, options);
  if (kind === 'control') return readReaction(incoming, options);
  if (!incoming.isOmemo) return finish(incoming, options, readPlain(incoming, options));

  const guard = sessionGuard();
  const text = await decrypt(incoming, options);
  // The store may be another account's by now, and a nick another person's.
  if (!guard.sameAccount() || text === '' || !hasSameAuthor(incoming)) return null;
  if (text !== null) return readDecrypted(text, incoming, options, guard);
  const unopened = unopenedStanza(incoming);
  return finish(unopened, options, readLocked(unopened, options));
}

/** Of what clients seal for each other beside texts, only reactions change a message. */
async function readReaction(
  incoming: IncomingStanza,
  options: ParseOptions,
): Promise<ParsedMessage | null> {
  const { stanza, isGroup, author } = incoming;
  if (!isSealedReaction(stanza)) return null;
  const { historyReplay = false, archiveTs: stamp, isTimeClaimed } = options;
  if (isGroup && !author) {
    // It is kept there until the room has told who has sent it.
    await omemoManager.decryptMessage(stanza);
    return null;
  }
  try {
    const opened = await sealedControls.openControl(stanza, {
      historyReplay,
      stamp,
      isTimeClaimed,
    });
    const change = opened && parseReactions(opened.message);
    if (!change) return null;
    const msg = buildMessage(incoming, options, { body: '', encrypted: true });
    const { sender: authenticatedSender, issuedAt: ts } = opened;
    return {
      msg: { ...msg, authenticatedSender, ts },
      change,
      wantsReceipt: false,
      fullFrom: incoming.from,
    };
  } catch (error) {
    appLog.warn('omemo', 'reaction not opened', error);
    return null;
  }
}

/** The text, null when it did not open, and "" when there is nothing to open. */
async function decrypt(incoming: IncomingStanza, options: ParseOptions): Promise<string | null> {
  const { historyReplay = false, archiveTs, isTimeClaimed } = options;
  try {
    const text = await omemoManager.decryptMessage(incoming.stanza, {
      historyReplay,
      stamp: archiveTs,
      isTimeClaimed,
    });
    if (text === '') options.onControlConsumed?.();
    return text;
  } catch (error) {
    return error instanceof Error && error.name === 'OmemoReceiveCancelled' ? '' : null;
  }
}

async function readDecrypted(
  text: string,
  incoming: IncomingStanza,
  options: ParseOptions,
  guard: SessionGuard,
): Promise<ParsedMessage | null> {
  const { deferRecoveryReplacement: defer, ...direct } = options;
  // The key is spent, so a message that waits is not decrypted again.
  const rerun = async () => (guard.current() ? readDecrypted(text, incoming, direct, guard) : null);
  let opened: OpenedText | null;
  try {
    opened = await openText(text, incoming, {
      historyReplay: options.historyReplay === true,
      onControlConsumed: () => options.onControlConsumed?.(),
      deferReplacement: defer && (() => defer(rerun)),
    });
  } catch (error) {
    appLog.warn('omemo', 'decrypted message is not readable', error);
    return finish(incoming, options, readLocked(incoming, options));
  }
  if (!opened || !guard.sameAccount()) return null;
  return finish(incoming, options, { ...opened, encrypted: true });
}

function readPlain(incoming: IncomingStanza, options: ParseOptions): Content | null {
  const { plainBody } = incoming;
  if (!omemoFallbackBody(plainBody)) return { body: plainBody };
  // The encrypted part got lost on the way.
  const content = readLocked(incoming, options);
  return content && { ...content, encrypted: true };
}

function readLocked(incoming: IncomingStanza, options: ParseOptions): Content | null {
  const unopened = readUnopened(incoming, options);
  return unopened && { ...unopened, omemoError: true };
}

/** Leaves out what is not for the list, and builds the record of the rest. */
function finish(
  incoming: IncomingStanza,
  options: ParseOptions,
  content: Content | null,
): ParsedMessage | null {
  // One that did not open is left out as well, and nobody has to wait for it.
  if (!content?.action && isPlainAction(incoming)) {
    options.onControlConsumed?.();
    return null;
  }
  if (!content) return null;
  const { stanza } = incoming;
  const { body, action, replacement, encrypted, omemoError } = content;
  if (!action) {
    if (body.startsWith(MESSAGE_ACTION_PREFIX) || !body) return null;
    const ids = replacement
      ? { id: replacement.messageId }
      : { id: stanza.attrs.id, originId: originIdOf(stanza), mucNick: incoming.nick };
    if (isHiddenServiceBody(body, { ...ids, encrypted, omemoError })) {
      options.onControlConsumed?.();
      return null;
    }
  }
  const parsed: ParsedMessage = {
    msg: buildMessage(incoming, options, content),
    stanzaId: stanza.attrs.id,
    hasWaited: incoming.isMine && hasWaited(stanza),
    wantsReceipt: stanza.getChild('request', NS.RECEIPTS) !== undefined,
    fullFrom: stanza.attrs.from || incoming.from,
  };
  return action ? { ...parsed, change: action } : parsed;
}

/**
 * Whether another client wants a message changed in a way that anybody could. The text beside it is
 * for clients that can't. Only a correction has one worth reading, and nobody else can have sealed it.
 */
function isPlainAction({ stanza, isOmemo }: IncomingStanza): boolean {
  const isCorrection = childPreferring(stanza, 'replace', NS.CORRECT) !== undefined;
  return (isCorrection && !isOmemo) || parseRetract(stanza) !== null || hasReactions(stanza);
}

function buildMessage(
  incoming: IncomingStanza,
  options: ParseOptions,
  { body, media, replacement, encrypted, omemoError, lock }: Content,
): ChatMessage {
  const { stanza, me, isGroup, isMine, from, to, nick, author } = incoming;
  // Who belongs to the room now says little about its past.
  const hiddenFrom = options.historyReplay ? [] : leftOut(incoming);
  const isOpened = encrypted && !omemoError;
  const reply = childPreferring(stanza, 'reply', NS.REPLY)?.attrs;
  // Whose words others answer says the answered message: they could name anybody for what was never said.
  const answered = isMine ? bareJid(reply?.to ?? '') : '';
  return {
    id: replacement?.messageId ?? messageStableId(stanza),
    originId: replacement?.messageId ?? originIdOf(stanza),
    stanzaIds: stanzaIdsOf(stanza),
    from: isMine ? me : from,
    to: isGroup ? from : isMine ? to : me,
    mucNick: nick,
    author: isGroup ? (author ?? undefined) : undefined,
    mine: isMine,
    body,
    ts: options.archiveTs ?? serverNow(),
    receipt: isMine ? 'sent' : undefined,
    encrypted,
    omemoError,
    lock,
    hiddenFrom: isOpened && hiddenFrom.length > 0 ? hiddenFrom : undefined,
    authenticatedSender: isOpened ? (author ?? undefined) : undefined,
    isFromRefused: (isOpened && author && isFromRefused(stanza, author)) || undefined,
    replyToId: replacement?.reply?.id ?? (reply?.id || undefined),
    replyToFrom: answered || undefined,
    ...(omemoError ? NO_MEDIA : isOpened ? sealedMedia(body, media) : plainMedia(stanza, body)),
  };
}
