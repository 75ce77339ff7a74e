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

/** The name of the hash, and its bytes. */
export function sdpFingerprint(sdp = ''): string | null {
  const [, hash, value] = /^a=fingerprint:(\S+)\s+([\da-f:]+)\s*$/im.exec(sdp) ?? [];
  return hash && value ? `${hash.toLowerCase()} ${value.toUpperCase()}` : null;
}
