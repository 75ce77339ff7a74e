import type { MediaDescription } from 'sdp-transform';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { directionFromSenders, type JingleRole, sendersFromDirection } from './directions';
import { neededExtensions } from './needed';

/** A browser writes about a dozen. */
const MOST_EXTENSIONS = 20;
const HIGHEST_ID = 255;
const URI = /^[!-~]{1,200}$/;

/**
 * What rides in the head of each packet. By it the sender measures the line: without, pictures stay
 * at a tenth of what it carries.
 */
export function headerExtensions(section: MediaDescription, author: JingleRole): XmlElement[] {
  return neededExtensions(section).map(({ value, uri, direction }) => {
    const senders = direction && sendersFromDirection(direction, author);
    return xml('rtp-hdrext', { xmlns: NS.JINGLE_RTP_HDREXT, id: value, uri, senders });
  });
}

export function headerExtensionLines(description: XmlElement, author: JingleRole): string[] {
  const extensions = description.getChildren('rtp-hdrext', NS.JINGLE_RTP_HDREXT);
  return extensions.slice(0, MOST_EXTENSIONS).flatMap(({ attrs }) => {
    const { id = '', uri = '', senders } = attrs;
    if (!/^[1-9]\d{0,2}$/.test(id) || Number(id) > HIGHEST_ID || !URI.test(uri)) return [];
    const direction = directionFromSenders(senders, author);
    return `a=extmap:${id}${direction === 'sendrecv' ? '' : `/${direction}`} ${uri}`;
  });
}
