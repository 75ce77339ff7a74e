import { parse } from 'sdp-transform';
import { NS, type XmlElement } from '../../chats/stanza';
import { jingleCandidateLine } from './candidates';
import { iceTransport } from './credentials';
import { answerDirection, directionFromSenders, type JingleRole } from './directions';
import { headerExtensionLines } from './header-extensions';
import { sectionMid } from './to-jingle';

// More than any browser writes. With thousands of them the window would stand still for a minute.
const MOST_SECTIONS = 20;
const MOST_FEEDBACK = 20;
const PATH = ['a=ice-ufrag:', 'a=ice-pwd:', 'a=fingerprint:', 'a=setup:'];

type SdpKind = 'offer' | 'answer';

interface SdpSection {
  name: string;
  /** The m= line first. */
  lines: string[];
}

interface ContentContext {
  kind: SdpKind;
  /** Of whoever wrote the content. */
  author: JingleRole;
  /** Instead of the content's own name. */
  mid?: string;
  /** Of the local section that the content answers. */
  offerDirection?: string;
}

/** What the other device describes, in the form that browsers take. */
export function jingleToSdp(jingle: XmlElement, kind: SdpKind, author: JingleRole): string {
  const contents = jingle.getChildren('content').slice(0, MOST_SECTIONS);
  const sections = contents.flatMap((content) => {
    return jingleContentToSdp(content, { kind, author }) ?? [];
  });
  return wholeSdp(sections);
}

/** Browsers want an answer to have the sections of the offer, one for one. */
export function jingleAnswerToSdp(
  answer: XmlElement,
  localOffer: string,
  author: JingleRole = 'responder',
): string {
  const offer = parse(localOffer);
  if (offer.media.length === 0) return jingleToSdp(answer, 'answer', author);
  const unused = new Set(answer.getChildren('content'));
  const sections = offer.media.map((section, index): SdpSection => {
    const mid = sectionMid(section, index);
    const kind = section.type || 'audio';
    const candidates = [...unused];
    const content =
      candidates.find((entry) => entry.attrs.name === mid) ??
      candidates.find((entry) => contentMedia(entry) === kind);
    if ((kind !== 'audio' && kind !== 'video') || !content) return rejectedSection(kind, mid);
    unused.delete(content);
    const offerDirection = section.direction ?? offer.direction ?? 'sendrecv';
    return (
      jingleContentToSdp(content, { kind: 'answer', author, mid, offerDirection }) ??
      rejectedSection(kind, mid)
    );
  });
  return wholeSdp(sections);
}

export function contentMedia(content: XmlElement): string {
  return content.getChild('description', NS.JINGLE_RTP)?.attrs.media ?? 'audio';
}

export function jingleContentToSdp(
  content: XmlElement,
  { kind, author, mid, offerDirection }: ContentContext,
): SdpSection | null {
  const description = content.getChild('description', NS.JINGLE_RTP);
  const transport = iceTransport(content);
  if (!description || !transport) return null;
  const name = mid ?? (content.attrs.name || '0');
  const payloads = description.getChildren('payload-type');
  const candidates = transport.getChildren('candidate');
  const ids = payloads.map((payload) => payload.attrs.id).join(' ') || '111';
  const own = directionFromSenders(content.attrs.senders, author);
  const { ufrag, pwd } = transport.attrs;
  const lines = [
    `m=${contentMedia(content)} ${candidates[0]?.attrs.port ?? '9'} UDP/TLS/RTP/SAVPF ${ids}`,
    'c=IN IP4 0.0.0.0',
    'a=rtcp:9 IN IP4 0.0.0.0',
    ...(ufrag ? [`a=ice-ufrag:${ufrag}`] : []),
    ...(pwd ? [`a=ice-pwd:${pwd}`] : []),
    'a=ice-options:trickle',
    ...fingerprintLines(transport, kind),
    `a=mid:${name}`,
    `a=${offerDirection ? answerDirection(own, offerDirection) : own}`,
    'a=rtcp-mux',
    ...headerExtensionLines(description, author),
    ...payloads.flatMap(payloadLines),
    ...candidates.map(({ attrs }) => `a=${jingleCandidateLine(attrs)} generation 0`),
  ];
  return { name, lines: lines.map(onOneLine) };
}

export function rejectedSection(kind: string, mid: string): SdpSection {
  const lines = [
    `m=${kind} 0 UDP/TLS/RTP/SAVPF 0`,
    'c=IN IP4 0.0.0.0',
    `a=mid:${mid}`,
    'a=inactive',
  ];
  return { name: mid, lines };
}

function wholeSdp(sections: readonly SdpSection[]): string {
  const bundled = sections.map(({ name }) => name).join(' ');
  const lines = [
    'v=0',
    'o=- 0 0 IN IP4 0.0.0.0',
    's=-',
    't=0 0',
    ...(bundled ? [onOneLine(`a=group:BUNDLE ${bundled}`)] : []),
    'a=msid-semantic: WMS *',
  ];
  const described = sections.flatMap((section) => section.lines);
  lines.push(...sections.flatMap((section) => withPath(section.lines, described)));
  return `${lines.join('\r\n')}\r\n`;
}

/** All sections share one path. Chromium tells of it in the first alone, Firefox wants it in each. */
export function withPath(section: readonly string[], described: readonly string[]): string[] {
  const isRejected = section[0]?.split(' ')[1] === '0';
  const missing = PATH.filter((name) => !section.some((line) => line.startsWith(name)));
  const known = missing.flatMap((name) => described.find((line) => line.startsWith(name)) ?? []);
  return isRejected ? [...section] : [...section, ...known];
}

function fingerprintLines(transport: XmlElement, kind: SdpKind): string[] {
  const fingerprint = transport.getChild('fingerprint', NS.JINGLE_DTLS);
  if (!fingerprint) return [];
  const { hash = 'sha-256', setup = kind === 'offer' ? 'actpass' : 'active' } = fingerprint.attrs;
  return [`a=fingerprint:${hash} ${fingerprint.getText()}`, `a=setup:${setup}`];
}

function payloadLines(payload: XmlElement): string[] {
  const { id, name = 'unknown', clockrate = '8000', channels = '1' } = payload.attrs;
  const parameters = payload
    .getChildren('parameter')
    .map(({ attrs }) => `${attrs.name}=${attrs.value}`)
    .join(';');
  return [
    `a=rtpmap:${id} ${name}/${clockrate}${channels === '1' ? '' : `/${channels}`}`,
    ...(parameters ? [`a=fmtp:${id} ${parameters}`] : []),
    ...payload
      .getChildren('rtcp-fb', NS.JINGLE_RTP_RTCP_FB)
      .slice(0, MOST_FEEDBACK)
      .map(
        ({ attrs }) => `a=rtcp-fb:${id} ${attrs.type}${attrs.subtype ? ` ${attrs.subtype}` : ''}`,
      ),
  ];
}

/** A value from elsewhere must not bring lines of its own. */
export function onOneLine(line: string): string {
  return line.replace(/[\r\n]+/g, ' ');
}
