import {
  guessMediaKind,
  isMediaUrl,
  isStickerName,
  linkOf,
  mediaLinkOf,
} from '../../chats/media-kind';
import { NS, type XmlElement } from '../../chats/stanza';
import type { ChatMessage, MediaKind } from '../../chats/types';
import { childPreferring, elText } from '../receiving/stanza-readers';

type MediaFields = Pick<ChatMessage, 'mediaKind' | 'mediaUrl' | 'fileName' | 'mime' | 'fileSize'>;

/** What a message says about its file, whichever way it says it. */
export interface MediaHeader {
  name: string;
  mime: string;
  kind: string;
  size?: number;
}

/** Whether a sender may name the kind; a text has no file. */
const IS_FILE_KIND: Readonly<Record<MediaKind, boolean>> = {
  text: false,
  image: true,
  video: true,
  audio: true,
  file: true,
  sticker: true,
  videonote: true,
};
const KINDS = (Object.keys(IS_FILE_KIND) as MediaKind[]).filter((kind) => IS_FILE_KIND[kind]);

/** The file of a decrypted message. What stands beside the encrypted part says nothing about it. */
export function sealedMedia(body: string, header: MediaHeader | undefined): MediaFields {
  return fieldsOf(header ? linkOf(body) : mediaLinkOf(body), header);
}

/** The file of a message that another client sent in the clear. */
export function plainMedia(stanza: XmlElement, body: string): MediaFields {
  const outOfBand = stanza.getChild('x', NS.OOB);
  const url = elText(outOfBand?.getChild('url')).trim();
  const { name, mime, kind } = childPreferring(stanza, 'media', NS.ORVANTA_MEDIA)?.attrs ?? {};
  return fieldsOf(isMediaUrl(url) ? url : mediaLinkOf(body), {
    name: name || elText(outOfBand?.getChild('desc')),
    mime: mime ?? '',
    kind: kind ?? '',
  });
}

function fieldsOf(link: string | undefined, header?: MediaHeader): MediaFields {
  if (!link) return { mediaKind: 'text' };
  const fileName = header?.name || nameInLink(link);
  const mime = header?.mime || undefined;
  const named = KINDS.find((kind) => kind === header?.kind);
  return {
    mediaKind: isStickerName(fileName)
      ? 'sticker'
      : (named ?? guessMediaKind(link, mime, fileName)),
    mediaUrl: link,
    fileName: fileName || undefined,
    mime,
    fileSize: header?.size,
  };
}

function nameInLink(link: string): string {
  const segment = link.split(/[?#]/)[0]?.split('/').at(-1) ?? '';
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
