import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Puts the package that Gradle has built into `folder`, with the `latest.json` by which phones find it
 * and know it again. Answers the package's name.
 *
 * @param {string} built
 * @param {string} folder
 */
export function writeAndroidRelease(built, folder) {
  const { elements } = JSON.parse(readFileSync(join(built, 'output-metadata.json'), 'utf8'));
  const [{ versionName: version, versionCode, outputFile }] = elements;
  const bytes = readFileSync(join(built, outputFile));
  // A name of its own: a phone may still be fetching the last version.
  const apk = `Orvanta-${version}.apk`;
  const sha256 = { [apk]: createHash('sha256').update(bytes).digest('hex') };
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, apk), bytes);
  const manifest = JSON.stringify({ version, versionCode, apk, sha256 }, null, 2);
  writeFileSync(join(folder, 'latest.json'), `${manifest}\n`);
  return apk;
}
