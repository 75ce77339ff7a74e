import { useState } from 'react';
import type { BareJid } from '../../common/jid';
import { formatFileSize } from '../../kit/file-size';
import { CloseButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import { requestComposerFocus } from '../parts/focus';
import { isSeen, removeStaged, type StagedAttachment, setStagedMode, useStaged } from './staged';
import './StagedStrip.css';

const EXTENSION_LENGTH = 4;

/** The files that go with the next message. */
export function StagedStrip({ chat }: { chat: BareJid }) {
  const staged = useStaged(chat);
  if (staged.length === 0) return null;
  const size = staged.reduce((sum, { file }) => sum + file.size, 0);
  const isUnchanged = staged.some(({ mode }) => mode === 'file');
  return (
    <section className="staged" aria-label="Вложения">
      <ul>
        {staged.map((attachment) => (
          <li key={attachment.id} title={attachment.file.name}>
            <Preview attachment={attachment} />
            <CloseButton
              title="Убрать"
              onClick={() => {
                removeStaged(chat, attachment.id);
                requestComposerFocus();
              }}
            />
          </li>
        ))}
      </ul>
      <p>
        {staged.length} · {formatFileSize(size)}
        {staged.some(({ file }) => isSeen(file)) && (
          <>
            {isUnchanged ? ' · без сжатия' : ' · сжать'}
            <button
              type="button"
              onClick={() => setStagedMode(chat, isUnchanged ? 'auto' : 'file')}
            >
              {isUnchanged ? 'Сжать' : 'Без сжатия'}
            </button>
          </>
        )}
      </p>
    </section>
  );
}

function Preview({ attachment: { file, previewUrl } }: { attachment: StagedAttachment }) {
  const [isBroken, setIsBroken] = useState(false);
  const shown = { src: previewUrl, onError: () => setIsBroken(true) };
  if (previewUrl && !isBroken) {
    return file.type.startsWith('image/') ? (
      <img alt={file.name} {...shown} />
    ) : (
      <video muted playsInline preload="metadata" aria-label={file.name} {...shown} />
    );
  }
  const isVoice = file.name.startsWith('voice-');
  return (
    <span className="staged-file">
      <Icon name={isVoice ? 'mic' : 'attach'} size={20} />
      <b>{isVoice ? 'Голос' : file.name.split('.').at(-1)?.slice(0, EXTENSION_LENGTH)}</b>
    </span>
  );
}
