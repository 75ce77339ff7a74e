import { execFile } from 'node:child_process';
import { createHash, X509Certificate } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

/** Makes a certificate for the server's names, or reads the one that the folder holds already. */
export async function ensureCertificate(folder, domain) {
  const files = { cert: join(folder, 'household.crt'), key: join(folder, 'household.key') };
  let certificate = await readCertificate(files.cert);
  if (!certificate || Date.parse(certificate.validTo) < Date.now() + 24 * 3_600_000) {
    const names = [domain, `*.${domain}`].map((name) => `DNS:${name}`).join(',');
    await run('openssl', [
      ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:P-256', '-nodes'],
      ...['-days', '365', '-subj', `/CN=${domain}`, '-addext', `subjectAltName=${names}`],
      ...['-keyout', files.key, '-out', files.cert],
    ]);
    certificate = await readCertificate(files.cert);
  }
  if (!certificate) throw new Error(`openssl made no certificate in ${folder}`);
  const publicKey = certificate.publicKey.export({ type: 'spki', format: 'der' });
  return { ...files, fingerprint: createHash('sha256').update(publicKey).digest('base64') };
}

async function readCertificate(file) {
  try {
    return new X509Certificate(await readFile(file));
  } catch {
    return null;
  }
}
