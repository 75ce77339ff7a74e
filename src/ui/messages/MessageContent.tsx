import { messagesIn } from '../../chats/conversation';
import { FROM_REFUSED } from '../../chats/preview';
import { captionOf, fileKindOf } from '../../chats/readable-text';
import { senderJid } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { Icon } from '../../visuals/icons';
import { splitPreview } from '../list/preview-parts';
import { MessageMedia } from '../media/MessageMedia';
import type { ChatFacts } from './chat-facts';
import { MessageStamp, safetyOf } from './MessageStamp';
import { ReplyQuote } from './ReplyQuote';
import { closeGaps, highlightMatches, linkify } from './text-parts';

/** No language has such a word. Links may be long, and break anywhere in any case. */
const ENDLESS_WORD = /(?<!\S)(?!https?:)\S{1000}/i;

/** Each row asks for it with every change of the session. */
const sealedSince = new WeakMap<readonly ChatMessage[], ReadonlyMap<BareJid, number>>();

interface MessageContentProps {
  message: ChatMessage;
  chat: ChatFacts;
  query: string;
  isReadersOpen: boolean;
}

/** What was said: quote, file, text, and when. */
export function MessageContent({ message, chat, query, isReadersOpen }: MessageContentProps) {
  const { omemoError, retracted, replyToId, replyToFrom, replyToBody, receipt, sendError } =
    message;
  const marks = [omemoError && 'omemo-error', retracted && 'msg-retracted'].filter(Boolean);
  const kind = retracted ? null : fileKindOf(message);
  // The icon stands for the emoji.
  const body = message.callEvent ? splitPreview(message.body).text : message.body;
  const doubt = useDoubt(message, chat);
  const text = closeGaps(kind ? captionOf(message) : body || message.mediaUrl || '');
  return (
    <div className={['msg-body', ...marks].join(' ')}>
      {replyToId && !retracted && (
        <ReplyQuote
          id={replyToId}
          from={replyToFrom}
          body={replyToBody}
          answeredAt={message.ts}
          chat={chat}
        />
      )}
      {message.callEvent && <Icon name="phone" size={16} />}
      {kind && <MessageMedia message={message} kind={kind} peerJid={chat.jid} />}
      {kind && receipt === 'failed' && sendError && <p className="msg-trouble">{sendError}</p>}
      {retracted ? (
        <em>Сообщение удалено</em>
      ) : (
        <span className={ENDLESS_WORD.test(text) ? 'msg-text endless' : 'msg-text'}>
          {query ? highlightMatches(text, query) : linkify(text)}
        </span>
      )}
      {doubt && <p className="msg-doubt">{doubt}</p>}
      <MessageStamp message={message} chat={chat} isReadersOpen={isReadersOpen} />
    </div>
  );
}

/** Why somebody else may have written it than its chat says; nothing where there is no reason to think so. */
function useDoubt(message: ChatMessage, chat: ChatFacts): string | null {
  const isOpen = !message.mine && safetyOf(message) === 'open';
  // Whoever has sealed their words before sends none in the clear; their server could. Others have a
  // program that seals nothing, or had one then.
  const isUnusual = useSession(
    (session) => isOpen && hasSealedBefore(message, messagesIn(session, chat.jid)),
  );
  if (message.mine || message.retracted) return null;
  if (message.isFromRefused) return FROM_REFUSED;
  return isUnusual ? 'Пришло без шифрования. Так мог написать и кто-то другой.' : null;
}

function hasSealedBefore(message: ChatMessage, list: readonly ChatMessage[]): boolean {
  const since = sealedSince.get(list) ?? readSealedSince(list);
  sealedSince.set(list, since);
  return (since.get(senderJid(message)) ?? Number.POSITIVE_INFINITY) < message.ts;
}

/** When each person's first sealed words were written. */
function readSealedSince(list: readonly ChatMessage[]): Map<BareJid, number> {
  const since = new Map<BareJid, number>();
  for (const message of list) {
    const isSealed = message.encrypted && !message.omemoError && !message.mine;
    const sender = isSealed && senderJid(message);
    if (sender && !since.has(sender)) since.set(sender, message.ts);
  }
  return since;
}
