import type { ChatMessage, MediaKind } from './types';

const VIDEO_NOTE_NAMES = ['poop-note', 'videonote', 'video-note'];
const VIDEO_NOTE_LINKS = ['poop-note', 'videonote'];

const IMAGE = endsIn('png|jpg|jpeg|gif|webp|bmp');
const AUDIO = endsIn('ogg|mp3|wav|m4a|aac');
const VIDEO = endsIn('mp4|webm|mov|mkv');
const FILE = endsIn('pdf|zip|apk|rar|7z|doc|docx|xls|xlsx|ppt|pptx|txt|csv');
const VOICE = endsIn('webm|mp4|m4a|aac');

const LINK = /^(?:https?|aesgcm):\/\/\S+$/i;
const MEDIA_LINK =
  /\.(?:png|jpe?g|gif|webp|bmp|ogg|mp3|wav|m4a|mp4|webm|mov|mkv|pdf|zip|apk)(?:$|[?#])/i;

/** Guesses what a link shows from the link, its MIME type and the file's name. */
export function guessMediaKind(link: string, mimeType = '', fileName = ''): MediaKind {
  const url = (link.split('#')[0] || link).replace(/^aesgcm:/i, 'https:').toLowerCase();
  const mime = mimeType.toLowerCase();
  const name = fileName.toLowerCase();
  const named = (texts: string[]) => texts.some((text) => name.includes(text));

  if (named(VIDEO_NOTE_NAMES) || VIDEO_NOTE_LINKS.some((text) => url.includes(text))) {
    return 'videonote';
  }
  if (isStickerName(name) || isStickerName(url)) return 'sticker';
  if (mime.startsWith('image/')) return 'image';
  if (mime.startsWith('audio/')) return 'audio';
  if (mime.startsWith('video/')) return named(['poop']) ? 'videonote' : 'video';
  if (IMAGE.test(url)) return 'image';
  if (isVoice(url) || isVoice(name) || AUDIO.test(url)) return 'audio';
  if (VIDEO.test(url)) return 'video';
  if (/^aesgcm:\/\//i.test(link) || FILE.test(url)) return 'file';
  return 'text';
}

/** Stickers say so in their names. A document about stickers does too, but shows no picture. */
export function isStickerName(name: string): boolean {
  const text = name.toLowerCase();
  return text.includes('sticker') && !FILE.test(text);
}

/** Whether a link may be opened as a file: others' messages may hold any text in its place. */
export function isMediaUrl(url: string): boolean {
  return LINK.test(url) || url.startsWith(`blob:${location.origin}/`);
}

/**
 * The file that a body names, when the body is nothing but its link. A sentence that mentions a
 * file or a sticker stays a sentence.
 */
export function mediaLinkOf(body: string): string | undefined {
  const link = linkOf(body);
  return link && (/^aesgcm:/i.test(link) || MEDIA_LINK.test(link)) ? link : undefined;
}

/** The link that a body consists of. */
export function linkOf(body: string): string | undefined {
  const text = body.trim();
  return LINK.test(text) ? text : undefined;
}

/** The media fields of a message whose only content is its text. */
export function mediaOfText(body: string): Pick<ChatMessage, 'mediaKind' | 'mediaUrl'> {
  const mediaUrl = mediaLinkOf(body);
  const mediaKind = mediaUrl ? guessMediaKind(mediaUrl) : 'text';
  return mediaKind === 'text' ? { mediaKind } : { mediaKind, mediaUrl };
}

function isVoice(text: string): boolean {
  const start = text.indexOf('voice-');
  return start >= 0 && VOICE.test(text.slice(start));
}

function endsIn(extensions: string): RegExp {
  return new RegExp(`\\.(?:${extensions})(?:\\?|$)`);
}
