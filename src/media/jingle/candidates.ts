import { NS, type XmlElement, xml } from '../../chats/stanza';
import type { IceCredentials } from './credentials';

const CANDIDATE =
  /^(?:candidate:)?(\S+)\s+(\d+)\s+(\S+)\s+(\d+)\s+(\S+)\s+(\d+)\s+typ\s+(\S+)(?:\s+(.*))?$/i;

/** The attributes of a `candidate` element. The related address has names of this system's own. */
export interface JingleCandidate {
  component: string;
  foundation: string;
  generation: string;
  id: string;
  ip: string;
  network: string;
  port: string;
  priority: string;
  protocol: string;
  type: string;
  relAddr?: string;
  relPort?: string;
  tcptype?: string;
}

/** Reads a candidate as browsers write it; null for anything else. */
function parseCandidateLine(line: string): JingleCandidate | null {
  const fields = CANDIDATE.exec(line.trim());
  if (!fields) return null;
  const [, foundation = '', component = '', protocol = '', priority = ''] = fields;
  const [, , , , , ip = '', port = '', type = '', rest = ''] = fields;
  const extension = (name: string, value = '\\S+') =>
    new RegExp(`(?:^|\\s)${name}\\s+(${value})`, 'i').exec(rest)?.[1];
  return {
    component,
    foundation,
    generation: '0',
    id: `${foundation}${component}${port}`,
    ip,
    network: '0',
    port,
    priority,
    protocol: protocol.toLowerCase(),
    type,
    ...optional('relAddr', extension('raddr')),
    ...optional('relPort', extension('rport', '\\d+')),
    ...optional('tcptype', extension('tcptype')),
  };
}

/** From an "active" one this device connects to others, and nobody to it. */
export function isReachable({ tcptype }: { tcptype?: string }): boolean {
  return tcptype !== 'active';
}

/** A content that carries these candidates, or null when none of the lines has one. */
export function candidatesToJingle(
  name: string,
  lines: readonly string[],
  { ufrag, pwd }: IceCredentials,
): XmlElement | null {
  const candidates = lines.flatMap((line) => parseCandidateLine(line) ?? []).filter(isReachable);
  if (candidates.length === 0) return null;
  return xml(
    'content',
    { creator: 'initiator', name, senders: 'both' },
    xml(
      'transport',
      { xmlns: NS.JINGLE_ICE_UDP, ufrag, pwd },
      candidates.map((candidate) => xml('candidate', { ...candidate })),
    ),
  );
}

/** The value of an SDP candidate attribute. */
export function jingleCandidateLine(attrs: Record<string, string>): string {
  const { foundation, component, protocol, priority, ip, port, type } = attrs;
  const relatedPort = attrs.relPort ?? attrs.rport;
  return [
    `candidate:${foundation} ${component} ${protocol} ${priority} ${ip} ${port} typ ${type}`,
    attrs.relAddr && `raddr ${attrs.relAddr}`,
    relatedPort && `rport ${relatedPort}`,
    attrs.tcptype && `tcptype ${attrs.tcptype}`,
  ]
    .filter(Boolean)
    .join(' ');
}

function optional<Name extends string>(name: Name, value: string | undefined) {
  return (value === undefined ? {} : { [name]: value }) as { [Key in Name]?: string };
}
