import type { FileKind } from '../../chats/readable-text';
import { Icon } from '../../visuals/icons';
import { FILE_ICONS } from './file-icons';

const WORDS: Readonly<Record<FileKind, string>> = {
  image: 'Фото недоступно',
  video: 'Видео недоступно',
  audio: 'Запись недоступна',
  file: 'Файл недоступен',
  sticker: 'Стикер недоступен',
  videonote: 'Кака недоступна',
};

/** Stands for a file that the server no longer has. */
export function MissingFile({ kind, name }: { kind: FileKind; name?: string }) {
  return (
    <div
      className="media-state failed"
      role="img"
      aria-label={name ? `${WORDS[kind]}: ${name}` : WORDS[kind]}
    >
      <Icon name={FILE_ICONS[kind]} size={26} />
      <b>{WORDS[kind]}</b>
      {name && <small>{name}</small>}
      <small>Файла больше нет на сервере. Можно попросить прислать заново.</small>
    </div>
  );
}
