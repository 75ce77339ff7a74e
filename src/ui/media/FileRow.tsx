import { type FileKind, fileLabel, shownFileName } from '../../chats/readable-text';
import type { ChatMessage } from '../../chats/types';
import { formatFileSize } from '../../kit/file-size';
import { Icon } from '../../visuals/icons';
import { FILE_ICONS } from './file-icons';
import { downloadFileOf, fileUrlOf } from './media-files';
import { TransferProgress } from './TransferProgress';
import './FileRow.css';

/** A long name is cut before its last letters, which tell two versions apart, and the type. */
const KEPT_LETTERS = 10;

/** A file that is not shown in the conversation; a press saves it. */
export function FileRow({ message, kind }: { message: ChatMessage; kind: FileKind }) {
  const { id, fileSize = 0, encrypted } = message;
  const name = shownFileName(message) || fileLabel(kind);
  const cut = Math.max(0, name.length - KEPT_LETTERS);
  return (
    <button
      type="button"
      className="msg-file"
      title={`Скачать ${name}`}
      onClick={() => void downloadFileOf(message)}
    >
      <span className="msg-file-icon">
        <Icon name={FILE_ICONS[kind]} size={20} />
        <TransferProgress messageId={id} url={fileUrlOf(message)} />
      </span>
      <b>
        <span>{name.slice(0, cut)}</span>
        <span>{name.slice(cut)}</span>
      </b>
      <small>
        {fileSize > 0 ? formatFileSize(fileSize, 0) : fileLabel(kind)}
        {encrypted && (
          <>
            {' · '}
            <Icon name="lock" size={11} />
          </>
        )}
      </small>
    </button>
  );
}
