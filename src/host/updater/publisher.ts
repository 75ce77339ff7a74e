import { createPublicKey, verify } from 'node:crypto';
import { isRecord } from '../../common/record';

const MOST_PARTS = 1_000;

/**
 * Only the publisher's word counts for what is offered, whoever runs the server. It covers the
 * version and the digest of each file, which is compared once the file has arrived.
 */
export function demandPublisher(release: unknown, publisherKey: string): void {
  const { signature, ...signed } = isRecord(release) ? release : {};
  if (typeof signature !== 'string') throw new UntrustedRelease('Обновление не подписано');
  const key = createPublicKey({
    key: Buffer.from(publisherKey, 'base64'),
    format: 'der',
    type: 'spki',
  });
  const text = Buffer.from(writeRelease(signed));
  if (!verify(null, text, key, Buffer.from(signature, 'base64'))) {
    throw new UntrustedRelease('Обновление подписано не издателем');
  }
  const files = Array.isArray(signed.files) ? signed.files : [];
  if (files.length === 0 || !files.every((file) => isRecord(file) && isDigest(file.sha512))) {
    throw new UntrustedRelease('У обновления нет контрольной суммы');
  }
}

/** Its message is for the user. */
export class UntrustedRelease extends Error {}

/** Its parts may repeat each other, so that a few lines would fill the memory. */
function writeRelease(release: Record<string, unknown>): string {
  let parts = 0;
  return JSON.stringify(release, (_name, part) => {
    parts += 1;
    if (parts > MOST_PARTS) throw new UntrustedRelease('Обновление подписано не издателем');
    return part;
  });
}

function isDigest(value: unknown): boolean {
  return typeof value === 'string' && Buffer.from(value, 'base64').length === 64;
}
