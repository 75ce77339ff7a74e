import { parse } from 'sdp-transform';
import type { XmlElement } from '../../chats/stanza';
import type { JingleRole } from './directions';
import { withNewVersion } from './restart';
import { jingleContentToSdp, onOneLine, rejectedSection, withPath } from './to-sdp';

interface AddedSection {
  content: XmlElement;
  kind: 'offer' | 'answer';
  /** Of whoever wrote the content. */
  author: JingleRole;
  mid: string;
  /** Who begins the sealed connection. It is there already. */
  setup: 'active' | 'passive';
}

/** The other side's last description with one section more. */
export function withAddedSection(
  remoteSdp: string,
  { content, setup, ...context }: AddedSection,
): string {
  const section = jingleContentToSdp(content, context);
  if (!section) throw new Error('content without description or transport');
  return withNewVersion(remoteSdp)
    .replace(/^a=group:BUNDLE .*\S/m, (group) => onOneLine(`${group} ${context.mid}`))
    .concat(withPath(section.lines, remoteSdp.split('\r\n')).join('\r\n'), '\r\n')
    .replace(/^a=setup:.*\S/gm, `a=setup:${setup}`);
}

/**
 * Browsers want an answer to have the sections of the offer, one for one: what the other side knows
 * nothing of is refused, and what it still knows of but nobody offers any more is left out. Firefox
 * wants no header extension either that it hasn't offered.
 */
export function alongOffer(answer: string, localOffer: string): string {
  const [head = '', ...sections] = answer.split(/(?=^m=)/m);
  const known = new Map(sections.map((section) => [/^a=mid:(.*\S)/m.exec(section)?.[1], section]));
  const offered = parse(localOffer).media.map(({ type, mid, ext = [] }) => {
    const name = String(mid ?? '');
    const section = known.get(name) ?? `${rejectedSection(type, name).lines.join('\r\n')}\r\n`;
    return section.replace(/^a=extmap:\S+ (\S+)[^\n]*\n/gm, (line, uri) =>
      ext.some((one) => one.uri === uri) ? line : '',
    );
  });
  return head + offered.join('');
}
