import { type XmlElement, xml } from '../../chats/stanza';
import { cutText, oneLine } from '../../common/text';
import { LONGEST_FILM_TITLE, safeWatchUrl, type WatchMessage, type WatchState } from './state';

export const CABIN_WATCH_NS = 'urn:orvanta:cabin-watch:0';

/** The last moment that a date can name. */
const END_OF_TIME = 8.64e15;
const LONGEST_NICK = 256;
const FILM_TYPE = /^video\/[\w.+-]{1,64}$/;

export function encodeWatchMessage(message: WatchMessage): XmlElement {
  if (message.kind === 'watch-req') return xml('watch-req', { xmlns: CABIN_WATCH_NS });
  const { rev, clk, url, title, mime, durationMs, t0, pos, paused, wait, isClosed } = message.state;
  return xml('watch', {
    ...{ xmlns: CABIN_WATCH_NS, clk, url, title, mime, wait },
    ...{ rev: String(rev), t0: String(t0), pos: String(pos), at: String(message.at) },
    ...{ dur: String(durationMs), paused: paused ? '1' : '0', closed: isClosed ? '1' : '0' },
  });
}

/** null for what says nothing that all could watch. `by` has sent it. */
export function decodeWatchMessage(element: XmlElement, by: string): WatchMessage | null {
  if (element.name === 'watch-req') return { kind: 'watch-req' };
  const text = (name: string) => String(element.attrs[name] ?? '');
  const number = (name: string) => (text(name).trim() === '' ? Number.NaN : Number(text(name)));
  const [rev, t0, pos, at, durationMs] = ['rev', 't0', 'pos', 'at', 'dur'].map(number) as [
    ...[number, number, number, number, number],
  ];
  const url = safeWatchUrl(text('url'));
  const [clk, wait, mime] = [text('clk'), text('wait'), text('mime')];
  const isSound =
    Number.isSafeInteger(rev) &&
    rev >= 0 &&
    [t0, at].every((moment) => Math.abs(moment) <= END_OF_TIME) &&
    [pos, durationMs].every((length) => length >= 0 && length <= END_OF_TIME) &&
    [clk, wait].every(({ length }) => length <= LONGEST_NICK);
  if (!isSound || !url || !by) return null;
  const state: WatchState = {
    ...{ rev, by, clk, url, t0, pos, durationMs, wait },
    title: cutText(oneLine(text('title')), LONGEST_FILM_TITLE),
    mime: FILM_TYPE.test(mime) ? mime : '',
    ...{ paused: text('paused') === '1', isClosed: text('closed') === '1' },
  };
  return { kind: 'watch', state, at };
}
