import type { ReactNode } from 'react';
import { readableText } from '../../session/readable-text';
import type { ChatMessage } from '../../session/types';

const LINK = /https?:\/\/[^\s<>"']+/gi;

/** The text with its web links made clickable; the text itself when it has none. */
export function linkify(text: string): ReactNode {
  const parts: ReactNode[] = [];
  let done = 0;
  for (const match of text.matchAll(LINK)) {
    // What ends the sentence isn't part of the link.
    const link = match[0].replace(/[.,);]+$/, '');
    parts.push(
      text.slice(done, match.index),
      <a
        key={match.index}
        className="msg-link"
        href={link}
        target="_blank"
        rel="noopener noreferrer"
      >
        {link}
      </a>,
    );
    done = match.index + link.length;
  }
  return done === 0 ? text : [...parts, text.slice(done)];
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
  return `${readableText(message)} ${message.mucNick ?? ''}`.toLowerCase().includes(wanted);
}
