import { cutText, oneLine } from './text';

const FALLBACK = 'file';
const LONGEST_NAME = 180;
const LONGEST_EXTENSION = 16;
// Whatever some system refuses, and marks that make a name read other than it is.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go
const FORBIDDEN = /[\u0000-\u001f\u007f<>:"/\\|?*\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]/g;
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)$/i;

/** A name from elsewhere, made fit for a file on any system. */
export function sanitizeSaveFileName(name: unknown): string {
  const last = typeof name === 'string' ? (name.split(/[/\\]/).at(-1) ?? '') : '';
  // Behind a row of blanks nobody sees the type.
  const clean = trimEnd(oneLine(last.replace(FORBIDDEN, '_')));
  if (/^(?:_*|\.*)$/.test(clean)) return FALLBACK;
  const [stem = ''] = clean.split('.', 1);
  return shorten(DEVICE_NAME.test(stem.trimEnd()) ? `_${clean}` : clean);
}

function shorten(name: string): string {
  if (name.length <= LONGEST_NAME) return name;
  const dot = name.lastIndexOf('.');
  const extension = dot > 0 && name.length - dot <= LONGEST_EXTENSION ? name.slice(dot) : '';
  return trimEnd(cutText(name, LONGEST_NAME - extension.length)) + extension;
}

/** Windows drops dots and blanks at the end of a name. */
function trimEnd(name: string): string {
  return /^.*[^.\s]/s.exec(name)?.[0] ?? '';
}
