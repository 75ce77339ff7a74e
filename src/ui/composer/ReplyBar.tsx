import { cutText } from '../../common/text';
import { Icon } from '../../visuals/icons';
import { requestComposerFocus } from './focus';
import { type ReplyTarget, useReply } from './reply';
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
      <button type="button" title="Отменить" onClick={cancel}>
        <Icon name="close" size={16} />
      </button>
    </div>
  );
}

function cancel(): void {
  useReply.getState().clearReply();
  requestComposerFocus();
}
