import type { ReactNode } from 'react';
import { isNativeAndroid } from '../../bridge/mobile';
import { readableText } from '../../chats/readable-text';
import { senderName } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import { oneLine, withoutTowers } from '../../common/text';

/** What ends the sentence isn't part of the link, nor is what turns the direction of reading. */
const LINK =
  /https?:\/\/[^\s<>"'\u202a-\u202e\u2066-\u2069]*[^\s<>"'\u202a-\u202e\u2066-\u2069.,);]/gi;

/** In lines. */
const MAX_GAP = 3;

/** A part of a host's name in Latin letters, or in Russian ones that aren't all like Latin ones. */
const READABLE = /^(?:[\w-]*|(?=.*[бгджзийлпфцчшщъыьэюяё])[а-яё\d-]+)$/i;

/** The text with its web links made clickable; the text itself when it has none. */
export function linkify(text: string): ReactNode {
  const parts: ReactNode[] = [];
  let done = 0;
  for (const { 0: link, index } of text.matchAll(LINK)) {
    if (leadsElsewhere(link)) continue;
    const shown = shownLink(link);
    parts.push(
      text.slice(done, index),
      // With a direction of its own, no mark before it turns the address around.
      <a
        key={index}
        className="msg-link"
        dir="ltr"
        href={shown}
        target="_blank"
        rel="noopener noreferrer"
      >
        {shown}
      </a>,
    );
    done = index + link.length;
  }
  return done === 0 ? text : [...parts, text.slice(done)];
}

/**
 * The link with the host that it opens. Letters of other alphabets look like a well-known name, or
 * like the slash behind it.
 */
function shownLink(link: string): string {
  const [, written = ''] = /^https?:\/\/([^/?#\\]*)/i.exec(link) ?? [];
  const isReadable = written
    .replace(/:\d*$/, '')
    .split('.')
    .every((part) => READABLE.test(part));
  return isReadable ? link : link.replace(written, new URL(link).host);
}

/**
 * A user's name before the host looks like the host: `https://bank.test@other.test`. And the Android
 * shell opens addresses of its own host in place of the client, with all that the client may do there.
 * They lead to any file of the phone, also to one that has just been received.
 */
function leadsElsewhere(link: string): boolean {
  if (!URL.canParse(link)) return true;
  const { username, password, hostname } = new URL(link);
  return username + password !== '' || (isNativeAndroid() && hostname === location.hostname);
}

/** The text within its bubble, and without the gaps behind which nobody would look for its end. */
export function closeGaps(text: string): string {
  let gap = 0;
  const isShown = (line: string) => {
    gap = oneLine(line) ? 0 : gap + 1;
    return gap <= MAX_GAP;
  };
  return withoutTowers(text).split('\n').filter(isShown).join('\n');
}

/** The text with every place marked that is searched for; the text itself when there is none. */
export function highlightMatches(text: string, query: string): ReactNode {
  const wanted = query.trim().toLowerCase();
  const searched = text.toLowerCase();
  if (!wanted || !text) return text;
  const parts: ReactNode[] = [];
  let done = 0;
  for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, done)) {
    parts.push(
      text.slice(done, at),
      <mark key={at} className="msg-search-hit">
        {text.slice(at, at + wanted.length)}
      </mark>,
    );
    done = at + wanted.length;
  }
  return done === 0 ? text : [...parts, text.slice(done)];
}

/** Whether a message holds the searched text, or was written by who is searched for. */
export function matchesSearch(message: ChatMessage, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  if (!wanted || message.retracted) return false;
  const sender = senderName(message, useSession.getState().contacts);
  return `${readableText(message)} ${sender}`.toLowerCase().includes(wanted);
}
