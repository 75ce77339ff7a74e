import type { IconName } from '../../visuals/icons';

const MARKS: Readonly<Record<string, IconName>> = {
  '🖼': 'image',
  '🎤': 'mic',
  '📎': 'attach',
  '🎬': 'video',
  '🎟': 'emoji',
  '💩': 'poop',
  '🔒': 'lock',
  '🗑': 'trash',
  '📞': 'phone',
  '📇': 'contact',
};

// The author is what stands before the first colon, when it is short enough for a name.
const MARKED = new RegExp(
  `^(?:([^:]{1,40}): )??(${Object.keys(MARKS).join('|')})\\u{FE0F}?\\s*`,
  'u',
);

export interface PreviewParts {
  author?: string;
  icon?: IconName;
  text: string;
}

/** Takes a preview apart whose emoji stands for a kind of message, so that an icon can replace it. */
export function splitPreview(preview: string): PreviewParts {
  const match = MARKED.exec(preview);
  if (!match) return { text: preview };
  const [start, author, mark = ''] = match;
  return { author, icon: MARKS[mark], text: preview.slice(start.length) };
}
