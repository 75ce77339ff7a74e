import type { XmlElement } from '../../chats/stanza';
import { cutText, oneLine } from '../../common/text';
import { utf8Length } from '../../omemo/message-encryption';
import { writeTree } from '../../signals/xml-tree';
import {
  decodeLeadMessage,
  element,
  encodeLeadMessage,
  musicElement,
  numberOf,
  revisionIn,
  textOf,
} from '../lead/wire';
import { parseYandexMusicLink, safeMusicUrl } from './links';
import {
  isCommandName,
  LONGEST_TITLE,
  type MusicCommand,
  type MusicMessage,
  type MusicState,
  type MusicTrack,
  type MusicWish,
} from './state';

/** What a sealed message holds, without its seal. */
const MOST_BYTES = 34_500;

export function encodeMusicMessage(message: MusicMessage): XmlElement {
  return musicElement(encodeChild(message));
}

/** null for what isn't music, or says nothing that could be followed and told on. */
export function decodeMusicMessage(music: XmlElement): MusicMessage | null {
  const [child] = music.getChildElements();
  const message = child ? decodeChild(child) : null;
  return message && fitsMessage(message) ? message : null;
}

/** Whether it can leave with so many bytes to spare. */
export function fitsMessage(message: MusicMessage, spareBytes = 0): boolean {
  const text = JSON.stringify(writeTree(encodeMusicMessage(message)));
  return utf8Length(text) + spareBytes <= MOST_BYTES;
}

function encodeChild(message: MusicMessage): XmlElement {
  switch (message.kind) {
    case 'state':
      return stateElement(message.state, message.since);
    case 'wish':
      return wishElement(message.wish);
    case 'cmd':
      return commandElement(message.cmd);
    default:
      return encodeLeadMessage(message);
  }
}

function stateElement(state: MusicState, since?: number): XmlElement {
  const { rev, dj, t0, cur, pos, paused, queue, wishes } = state;
  const attrs = { rev, dj, t0, cur, pos, paused: paused ? 1 : 0, since };
  const lists = [
    element('queue', {}, ...queue.map(trackElement)),
    element('wishes', {}, ...wishes.map(wishElement)),
  ];
  const isSaid = (list: XmlElement) => since === undefined || list.getChildElements().length > 0;
  return element('state', attrs, ...lists.filter(isSaid));
}

function trackElement(track: MusicTrack): XmlElement {
  const { id, url, title, artist, durationMs: dur, by, bytes, link } = track;
  const service = link ? { src: 'yandex', link } : {};
  return element('track', {
    id,
    url,
    title,
    artist,
    dur,
    by,
    bytes: bytes || undefined,
    ...service,
  });
}

function wishElement({ id, url, title, by, ts }: MusicWish): XmlElement {
  return element('wish', { id, url, title, by, ts });
}

function commandElement({ trackId, track, ...command }: MusicCommand): XmlElement {
  const { id, by, op, pos, index, url, title } = command;
  const attrs = {
    id,
    by,
    op,
    pos,
    index,
    track: trackId,
    url: url || undefined,
    title: title || undefined,
  };
  return element('cmd', attrs, ...(track ? [trackElement(track)] : []));
}

function decodeChild(child: XmlElement): MusicMessage | null {
  switch (child.name) {
    case 'state': {
      const state = parseState(child);
      const since = textOf(child)('since') !== '' && { since: revisionIn(child, 'since') };
      return state && { kind: 'state', state, ...since };
    }
    case 'wish': {
      const wish = parseWish(child);
      return wish && { kind: 'wish', wish };
    }
    case 'cmd': {
      const cmd = parseMusicCommand(child);
      return cmd && { kind: 'cmd', cmd };
    }
    default:
      return decodeLeadMessage(child);
  }
}

function parseState(child: XmlElement): MusicState | null {
  const text = textOf(child);
  const number = numberOf(child);
  const dj = text('dj');
  if (!dj) return null;
  const queue = listIn(child, 'queue', 'track', parseMusicTrack);
  const cur = Math.trunc(number('cur', -1));
  return {
    rev: revisionIn(child, 'rev'),
    dj,
    t0: number('t0'),
    // A short state speaks of the queue that is known.
    cur: cur >= 0 && (cur < queue.length || text('since') !== '') ? cur : -1,
    pos: Math.max(0, number('pos')),
    paused: ['1', 'true'].includes(text('paused')),
    queue,
    wishes: listIn(child, 'wishes', 'wish', parseWish),
  };
}

/** Each id once: everybody finds things in the list by it. */
function listIn<T extends { id: string }>(
  parent: XmlElement,
  list: string,
  name: string,
  parse: (child: XmlElement) => T | null,
): T[] {
  const children = parent.getChild(list)?.getChildren(name) ?? [];
  const found = new Map<string, T>();
  for (const child of children) {
    const one = parse(child);
    if (one && !found.has(one.id)) found.set(one.id, one);
  }
  return [...found.values()];
}

function parseMusicTrack(child: XmlElement): MusicTrack | null {
  const text = textOf(child);
  const number = numberOf(child);
  const id = text('id');
  const url = safeMusicUrl(text('url'));
  if (!id || !url) return null;
  const service = text('src') === 'yandex' && parseYandexMusicLink(text('link') || url);
  const bytes = number('bytes');
  return {
    ...{ id, url: service ? service.url : url, ...namesIn(text) },
    ...{ durationMs: Math.max(0, number('dur')), by: text('by') },
    ...(bytes > 0 && { bytes }),
    ...(service && { link: service.url }),
  };
}

function parseWish(child: XmlElement): MusicWish | null {
  const text = textOf(child);
  const id = text('id');
  const url = safeMusicUrl(text('url'));
  if (!id || !url) return null;
  return { id, url, title: namesIn(text).title, by: text('by'), ts: numberOf(child)('ts') };
}

function namesIn(text: (name: string) => string) {
  const nameIn = (name: string) => cutText(oneLine(text(name)), LONGEST_TITLE);
  return { title: nameIn('title'), artist: nameIn('artist') };
}

function parseMusicCommand(child: XmlElement): MusicCommand | null {
  const text = textOf(child);
  const number = numberOf(child);
  const [id, by, op] = [text('id'), text('by'), text('op')];
  if (!id || !by || !isCommandName(op)) return null;
  const added = child.getChild('track');
  const track = added && parseMusicTrack(added);
  return {
    ...{ id, by, op },
    ...(text('pos') && { pos: Math.max(0, number('pos')) }),
    ...(text('index') && { index: Math.trunc(number('index')) }),
    ...(text('track') && { trackId: text('track') }),
    ...(text('url') && { url: text('url') }),
    ...(text('title') && { title: namesIn(text).title }),
    ...(track && { track }),
  };
}
