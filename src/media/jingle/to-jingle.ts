import { type MediaDescription, parse, type SessionDescription } from 'sdp-transform';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { isReachable } from './candidates';
import { type JingleRole, sendersFromDirection } from './directions';
import { headerExtensions } from './header-extensions';
import { neededCodecs, neededFeedback } from './needed';

export interface JingleContents {
  contents: XmlElement[];
  /** Names every section that shares one path; null without any. */
  group: XmlElement | null;
}

interface PathAttributes {
  /** Else what the description says. */
  setup?: string;
  /** The ufrag of the path that was offered: several offers may be under way. */
  answers?: string;
}

/** An own description as the other device reads it. */
export function sdpToJingle(
  sdp: string,
  role: JingleRole,
  withCandidates: boolean,
): JingleContents {
  const session = parse(sdp);
  const mids = session.media.map(sectionMid);
  const leader = session.media.find(isLive);
  const contents = session.media.flatMap((section, index) => {
    if (!isMedia(section)) return [];
    const senders = sendersFromDirection(section.direction ?? session.direction, role);
    const setup = setupFor(role, section.setup ?? session.setup);
    return xml(
      'content',
      { creator: 'initiator', name: mids[index], senders },
      description(section, role),
      section === leader
        ? transport(session, section, setup, withCandidates)
        : xml('transport', { xmlns: NS.JINGLE_ICE_UDP }),
    );
  });
  return { contents, group: mids.length > 0 ? bundleGroup(mids) : null };
}

/** The addresses and keys of a path alone, without what travels on it. */
export function sdpToPath(sdp: string, { setup, answers }: PathAttributes): XmlElement[] {
  const session = parse(sdp);
  return session.media.flatMap((section, index) => {
    if (section !== session.media.find(isLive)) return [];
    const agreed = setup ?? section.setup ?? session.setup ?? 'actpass';
    const path = transport(session, section, agreed, true);
    if (answers) path.attrs.answers = answers;
    return xml('content', { creator: 'initiator', name: sectionMid(section, index) }, path);
  });
}

function bundleGroup(mids: readonly string[]): XmlElement {
  return xml(
    'group',
    { xmlns: NS.JINGLE_GROUPING, semantics: 'BUNDLE' },
    mids.map((name) => xml('content', { name })),
  );
}

/** A section without a name is known by its place. */
export function sectionMid(section: MediaDescription, index: number): string {
  return String(section.mid ?? index);
}

function isMedia({ type }: MediaDescription): boolean {
  return type === 'audio' || type === 'video';
}

/** All sections share the path of the first one that isn't refused. */
function isLive(section: MediaDescription): boolean {
  return isMedia(section) && section.port !== 0;
}

function description(section: MediaDescription, author: JingleRole): XmlElement {
  return xml(
    'description',
    { xmlns: NS.JINGLE_RTP, media: section.type },
    neededCodecs(section).map(({ payload, codec, rate, encoding }) =>
      xml(
        'payload-type',
        {
          id: payload,
          name: codec || 'unknown',
          clockrate: rate ?? 0,
          channels: Number(encoding) > 1 ? encoding : undefined,
        },
        parameters(section, payload),
        feedback(section, payload),
      ),
    ),
    headerExtensions(section, author),
    section.rtcpMux && xml('rtcp-mux'),
  );
}

function parameters(section: MediaDescription, payload: number): XmlElement[] {
  return section.fmtp
    .filter((entry) => entry.payload === payload)
    .flatMap((entry) => entry.config.split(';'))
    .flatMap((item) => {
      const [name = '', ...value] = item.split('=');
      if (!name.trim() || value.length === 0) return [];
      return xml('parameter', { name: name.trim(), value: value.join('=').trim() });
    });
}

function feedback(section: MediaDescription, payload: number): XmlElement[] {
  return neededFeedback(section)
    .filter((entry) => entry.payload === '*' || Number(entry.payload) === payload)
    .map(({ type, subtype }) =>
      xml('rtcp-fb', { xmlns: NS.JINGLE_RTP_RTCP_FB, type, subtype: subtype || undefined }),
    );
}

/** An offer leaves the choice to whoever answers. */
function setupFor(role: JingleRole, setup = 'actpass'): string {
  return role === 'initiator' && setup === 'active' ? 'actpass' : setup;
}

function transport(
  session: SessionDescription,
  section: MediaDescription,
  setup: string,
  withCandidates: boolean,
): XmlElement {
  const fingerprint = section.fingerprint ?? session.fingerprint;
  return xml(
    'transport',
    {
      xmlns: NS.JINGLE_ICE_UDP,
      ufrag: section.iceUfrag || session.iceUfrag || undefined,
      pwd: section.icePwd || session.icePwd || undefined,
    },
    fingerprint?.type &&
      fingerprint.hash &&
      xml(
        'fingerprint',
        {
          xmlns: NS.JINGLE_DTLS,
          hash: fingerprint.type,
          setup,
        },
        fingerprint.hash,
      ),
    withCandidates &&
      (section.candidates ?? []).filter(isReachable).map((candidate) =>
        xml('candidate', {
          component: candidate.component,
          foundation: candidate.foundation,
          generation: candidate.generation ?? 0,
          id: `${candidate.foundation}${candidate.component}${candidate.port}`,
          ip: candidate.ip,
          network: 0,
          port: candidate.port,
          priority: candidate.priority,
          protocol: (candidate.transport || 'udp').toLowerCase(),
          type: candidate.type,
          relAddr: candidate.raddr,
          relPort: candidate.rport,
          tcptype: candidate.tcptype,
        }),
      ),
  );
}
