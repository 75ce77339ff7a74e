import { bytesToHex } from '../common/bytes';

/** A certificate for one call, and what is said of it before the other side has shown its own. */
export interface PledgedCertificate {
  certificate: RTCCertificate;
  pledge: string;
}

export async function makeCertificate(): Promise<PledgedCertificate> {
  const kind: EcKeyGenParams = { name: 'ECDSA', namedCurve: 'P-256' };
  const certificate = await RTCPeerConnection.generateCertificate(kind);
  const [{ algorithm = '', value = '' } = {}] = certificate.getFingerprints();
  return { certificate, pledge: await pledgeFor(`${algorithm} ${value.toUpperCase()}`) };
}

/**
 * Whoever answers binds himself to a certificate without showing it. Otherwise somebody in the
 * middle, who sees both, could try certificates until the short codes of both sides are equal.
 */
export async function pledgeFor(fingerprint: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(fingerprint));
  return bytesToHex(new Uint8Array(digest));
}

/**
 * Of the certificate that the other side has shown. Where a browser doesn't tell, the description has
 * to do, which the browser has compared with it.
 */
export async function shownFingerprint(connection: RTCPeerConnection): Promise<string | null> {
  const transport = connection.getReceivers()[0]?.transport;
  if (!transport?.getRemoteCertificates) return sdpFingerprint(connection.remoteDescription?.sdp);
  const [certificate] = transport.getRemoteCertificates();
  if (!certificate) return null;
  const digest = await crypto.subtle.digest('SHA-256', certificate);
  const bytes = bytesToHex(new Uint8Array(digest)).toUpperCase();
  return `sha-256 ${bytes.replace(/..(?=.)/g, '$&:')}`;
}

/**
 * The name of the hash, and its bytes. Only CR and LF end a line: JavaScript knows other signs that
 * do, and somebody may have put them into a value before it.
 */
export function sdpFingerprint(sdp = ''): string | null {
  const [, hash, value] =
    /(?:^|[\r\n])a=fingerprint:(\S+)[ \t]+([\da-f:]+)[ \t]*(?=[\r\n]|$)/i.exec(sdp) ?? [];
  return hash && value ? `${hash.toLowerCase()} ${value.toUpperCase()}` : null;
}
