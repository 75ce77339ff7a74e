import { captionOf, fileKindOf, fileLabel, shownFileName } from '../../chats/readable-text';
import type { ChatMessage } from '../../chats/types';
import { Icon, type IconName } from '../../visuals/icons';
import type { ChatFacts } from './chat-facts';
import { MessageStamp } from './MessageStamp';
import { ReplyQuote } from './ReplyQuote';
import { highlightMatches, linkify } from './text-parts';

interface MessageContentProps {
  message: ChatMessage;
  chat: ChatFacts;
  query: string;
  isReadersOpen: boolean;
}

const FILE_ICONS = {
  image: 'image',
  video: 'video',
  audio: 'mic',
  file: 'attach',
  sticker: 'emoji',
  videonote: 'poop',
} as const satisfies Record<string, IconName>;

/** What was said: quote, file, text, and when. */
export function MessageContent({ message, chat, query, isReadersOpen }: MessageContentProps) {
  const { omemoError, retracted, replyToId, replyToFrom, replyToBody } = message;
  const marks = [omemoError && 'omemo-error', retracted && 'msg-retracted'].filter(Boolean);
  const kind = retracted ? null : fileKindOf(message);
  const text = kind ? captionOf(message) : message.body || message.mediaUrl || '';
  return (
    <div className={['msg-body', ...marks].join(' ')}>
      {replyToId && !retracted && (
        <ReplyQuote id={replyToId} from={replyToFrom} body={replyToBody} chat={chat} />
      )}
      {message.callEvent && <Icon name="phone" size={16} />}
      {kind && <FileLine message={message} kind={kind} />}
      {retracted ? (
        <em>Сообщение удалено</em>
      ) : (
        <span className="msg-text">{query ? highlightMatches(text, query) : linkify(text)}</span>
      )}
      <MessageStamp message={message} chat={chat} isReadersOpen={isReadersOpen} />
    </div>
  );
}

function FileLine({ message, kind }: { message: ChatMessage; kind: keyof typeof FILE_ICONS }) {
  const { fileSize = 0 } = message;
  const name = shownFileName(message);
  const size = fileSize > 0 ? `${Math.round(fileSize / 1024)} КБ` : '';
  const isDocument = kind === 'file' && name !== '';
  const details = [isDocument ? '' : name, size].filter(Boolean).join(' · ');
  return (
    <div className="msg-file">
      <span className="msg-file-icon">
        <Icon name={FILE_ICONS[kind]} size={20} />
      </span>
      <b>{isDocument ? name : fileLabel(kind)}</b>
      <small>{details || (isDocument && fileLabel(kind))}</small>
    </div>
  );
}
