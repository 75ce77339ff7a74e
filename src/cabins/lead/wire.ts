import { type XmlElement, xml } from '../../chats/stanza';

export const MUSIC_NS = 'urn:orvanta:music:0';

export type LeadMessage =
  /** Who leads, and what goes on? */
  | { kind: 'state-req' }
  | { kind: 'claim'; rev: number }
  | { kind: 'handover'; to: string; rev: number }
  | { kind: 'ping'; id: string; t1: number }
  | { kind: 'pong'; id: string; t1: number; t2: number; t3: number };

/** The last moment that a date can name. */
const END_OF_TIME = 8.64e15;
/** Whoever names a later one, which no other could follow, would keep all others from being heard. */
const LAST_REVISION = 1e15;

/** That of the next change, or of the one after so many. */
export function revisionAfter(rev: number, changes = 1): number {
  return Math.min(rev + changes, LAST_REVISION);
}

type Attrs = Readonly<Record<string, string | number | undefined>>;

/** Music came first, and so whatever is said about the lead travels in its element, too. */
export function musicElement(child: XmlElement): XmlElement {
  return xml('music', { xmlns: MUSIC_NS }, child);
}

export function encodeLeadMessage({ kind, ...attrs }: LeadMessage): XmlElement {
  return element(kind, attrs);
}

/** null for what isn't about the lead. */
export function decodeLeadMessage(child: XmlElement): LeadMessage | null {
  const text = textOf(child);
  const number = numberOf(child);
  const rev = revisionIn(child, 'rev');
  const id = text('id');
  switch (child.name) {
    case 'state-req':
      return { kind: 'state-req' };
    case 'claim':
      return { kind: 'claim', rev };
    case 'handover':
      return { kind: 'handover', to: text('to'), rev };
    case 'ping':
      return id ? { kind: 'ping', id, t1: number('t1') } : null;
    case 'pong':
      return id ? { kind: 'pong', id, t1: number('t1'), t2: number('t2'), t3: number('t3') } : null;
    default:
      return null;
  }
}

export function element(name: string, attrs: Attrs = {}, ...children: XmlElement[]): XmlElement {
  const texts = Object.entries(attrs).flatMap(([key, value]) =>
    value === undefined
      ? []
      : [[key, typeof value === 'number' ? String(Math.round(value)) : value]],
  );
  return xml(name, Object.fromEntries(texts), ...children);
}

export function revisionIn(child: XmlElement, name: string): number {
  return Math.min(Math.max(0, Math.trunc(numberOf(child)(name))), LAST_REVISION);
}

export const textOf =
  ({ attrs }: XmlElement) =>
  (name: string): string =>
    String(attrs[name] ?? '');

/** What is missing or no number that time could reach reads as `fallback`. */
export function numberOf(child: XmlElement) {
  const text = textOf(child);
  return (name: string, fallback = 0): number => {
    const value = text(name).trim() === '' ? Number.NaN : Number(text(name));
    return Math.abs(value) <= END_OF_TIME ? value : fallback;
  };
}
