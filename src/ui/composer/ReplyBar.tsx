import { cutText } from '../../common/text';
import { CloseButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import { requestComposerFocus } from '../parts/focus';
import { type ReplyTarget, useReply } from '../parts/reply';
import './ReplyBar.css';

const QUOTE_LENGTH = 140;

/** The message that is being answered. */
export function ReplyBar({ reply }: { reply: ReplyTarget }) {
  return (
    <div className="reply-bar">
      <Icon name="reply" size={18} />
      <div className="reply-bar-quote">
        <b>Ответ {reply.mine ? 'себе' : reply.name}</b>
        <span>{cutText(reply.body, QUOTE_LENGTH)}</span>
      </div>
      <CloseButton title="Отменить" onClick={cancel} />
    </div>
  );
}

function cancel(): void {
  useReply.getState().clearReply();
  requestComposerFocus();
}
