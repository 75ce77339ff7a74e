/*
 * Writes a small imitation of Gradle's output, publishes it with `writeAndroidRelease` and reads
 * the result with the code that the application uses for such manifests, so that writer and reader
 * cannot drift apart unnoticed.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { choosePackage, readApkManifest } from '../src/platform/apk/manifest';
import { writeAndroidRelease } from './android-release.mjs';

it('publishes what phones accept', () => {
  const built = mkdtempSync(join(tmpdir(), 'household-android-'));
  const element = { versionCode: 7000, versionName: '0.7.0', outputFile: 'app-release.apk' };
  writeFileSync(join(built, 'output-metadata.json'), JSON.stringify({ elements: [element] }));
  writeFileSync(join(built, 'app-release.apk'), 'abc');
  // The folder does not exist yet, and `writeAndroidRelease` creates it. Lying inside `built`, it
  // goes with it at the end.
  const folder = join(built, 'published');
  const fileName = writeAndroidRelease(built, folder);

  // Exactly these two entries, in this order, because capital letters sort before small ones.
  expect(readdirSync(folder).sort()).toEqual([fileName, 'latest.json']);
  const manifest = readApkManifest(readFileSync(join(folder, 'latest.json'), 'utf8'));
  expect(manifest).toMatchObject({ version: '0.7.0', versionCode: 7000 });
  // The digest of "abc" in the standard.
  const sha256 = 'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad';
  expect(choosePackage(manifest)).toEqual({ fileName, sha256 });
  rmSync(built, { recursive: true });
});
