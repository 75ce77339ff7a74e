import { sanitizeSaveFileName } from '../../common/file-name';
import { isRecord, ownValue } from '../../common/record';
import { cutText } from '../../common/text';
import { type Release, UnusableRelease } from '../../common/update-cycle';

/** A release takes a few lines. */
const MOST_MANIFEST_LENGTH = 64 * 1024;
const MOST_VERSION_LENGTH = 40;
const MOST_NOTES_LENGTH = 4_000;

export interface ApkManifest extends Release {
  versionCode: number;
  /** In the publisher's folder, the preferred one first. */
  fileNames: string[];
  /** By file name. */
  digests: Record<string, unknown>;
}

/** What the update server says of the newest version. */
export function readApkManifest(text: string): ApkManifest {
  if (text.length > MOST_MANIFEST_LENGTH) throw new Error('манифест слишком велик');
  const { version, versionCode, notes, apk, apkUniversal, apkArm64, sha256 } = parse(text);
  if (typeof version !== 'string' || version === '' || !isVersionCode(versionCode)) {
    throw new Error('манифест без версии');
  }
  return {
    version: cutText(version, MOST_VERSION_LENGTH),
    versionCode,
    notes: typeof notes === 'string' ? cutText(notes, MOST_NOTES_LENGTH) : undefined,
    fileNames: [apk, apkUniversal, apkArm64].filter(isFileName),
    digests: isRecord(sha256) ? sha256 : {},
  };
}

/** The file that the phone has to fetch. */
export function choosePackage({ fileNames: [fileName], digests }: ApkManifest) {
  if (fileName === undefined) throw new UnusableRelease('В манифесте нет APK');
  const sha256 = ownValue(digests, fileName);
  if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/i.test(sha256)) {
    throw new UnusableRelease('У обновления нет контрольной суммы');
  }
  return { fileName, sha256: sha256.toLowerCase() };
}

function parse(text: string): Record<string, unknown> {
  try {
    const manifest: unknown = JSON.parse(text);
    if (isRecord(manifest)) return manifest;
  } catch {
    // A page of a hotel's network, for instance.
  }
  throw new Error('манифест не читается');
}

/** A name and nothing else: no path leads out of the publisher's folder. */
function isFileName(value: unknown): value is string {
  return value === sanitizeSaveFileName(value);
}

function isVersionCode(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) > 0;
}
