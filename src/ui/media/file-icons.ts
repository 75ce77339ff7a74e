import type { FileKind } from '../../chats/readable-text';
import type { IconName } from '../../visuals/icons';

export const FILE_ICONS = {
  image: 'image',
  video: 'video',
  audio: 'music',
  file: 'attach',
  sticker: 'emoji',
  videonote: 'poop',
} as const satisfies Record<FileKind, IconName>;
