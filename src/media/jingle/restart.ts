import { parse } from 'sdp-transform';
import type { XmlElement } from '../../chats/stanza';
import { jingleCandidateLine } from './candidates';
import { iceTransport } from './credentials';
import { onOneLine } from './to-sdp';

const TRANSPORT_LINE = /^a=(ice-ufrag|ice-pwd|candidate|setup|end-of-candidates)\b/;

/** The other side's last description with the new transports in it. */
export function withNewTransports(remoteSdp: string, jingle: XmlElement, setup: string): string {
  const transports = new Map(
    jingle.getChildren('content').flatMap((content) => {
      const transport = iceTransport(content);
      return transport?.attrs.ufrag && transport.attrs.pwd
        ? [[content.attrs.name ?? '', transport] as const]
        : [];
    }),
  );
  const [fallback] = transports.values();
  if (!fallback) return remoteSdp;
  const [head = '', ...sections] = remoteSdp.split(/(?=^m=)/m);
  const body = sections.map((section) => {
    if (/^m=\w+ 0 /.test(section)) return section;
    const [mLine = '', ...lines] = section.trimEnd().split(/\r?\n/);
    const mid = /^a=mid:(.*\S)/m.exec(section)?.[1] ?? '';
    const { attrs } = transports.get(mid) ?? fallback;
    const candidates = transports.get(mid)?.getChildren('candidate') ?? [];
    const renewed = [
      mLine,
      ...lines.filter((line) => !TRANSPORT_LINE.test(line)),
      `a=ice-ufrag:${attrs.ufrag}`,
      `a=ice-pwd:${attrs.pwd}`,
      `a=setup:${setup}`,
      ...candidates.map((candidate) => `a=${jingleCandidateLine(candidate.attrs)}`),
    ];
    return `${renewed.map(onOneLine).join('\r\n')}\r\n`;
  });
  return withNewVersion(head) + body.join('');
}

/** Each description has to be newer than the one before it. */
export function withNewVersion(sdp: string): string {
  return sdp.replace(
    /^o=(\S+ \S+) (\d+)/m,
    (_line, whose, number) => `o=${whose} ${BigInt(number) + 1n}`,
  );
}

/** Who began the sealed connection stays the one who did, whatever is renewed under it. */
export function establishedSetup(localSdp: string, remoteSdp: string): 'active' | 'passive' {
  const setupOf = (sdp: string) => parse(sdp).media[0]?.setup;
  const remote = setupOf(remoteSdp);
  if (remote === 'active' || remote === 'passive') return remote;
  return setupOf(localSdp) === 'active' ? 'passive' : 'active';
}
