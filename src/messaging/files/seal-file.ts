import { buildAesgcmUrl } from './aesgcm-link';
import { createGcmStream, importGcmKeys } from './gcm';
import { createPieceLine } from './pieces';

const READ_BYTES = 768 * 1024;

export interface SealedFile {
  uploadBlob: Blob;
  /** Says nothing about the file. */
  uploadName: string;
  uploadMime: string;
  /** The link that opens the file; it belongs into sealed messages only. */
  finish(getUrl: string): string;
}

/** Seals a file with a key of its own. Of a large one only a small part is in memory at a time. */
export async function sealFileForUpload(file: Blob): Promise<SealedFile> {
  const iv = crypto.getRandomValues(new Uint8Array(12));
  const key = crypto.getRandomValues(new Uint8Array(32));
  const gcm = await createGcmStream(await importGcmKeys(key), iv);
  const line = createPieceLine(gcm.encrypt);
  await readAll(file, line.take);
  await line.end();
  const uploadMime = 'application/octet-stream';
  return {
    uploadBlob: await line.finish(uploadMime, await gcm.tag()),
    uploadName: `${crypto.randomUUID()}.bin`,
    uploadMime,
    finish: (getUrl) => buildAesgcmUrl(getUrl, { iv, key }),
  };
}

/** Always into the same memory: new one for each piece would take longer than sealing it. */
async function readAll(
  file: Blob,
  take: (bytes: Uint8Array<ArrayBuffer>) => Promise<void>,
): Promise<void> {
  const reader = file.stream().getReader({ mode: 'byob' });
  let buffer = new ArrayBuffer(READ_BYTES);
  for (;;) {
    const { value, done } = await reader.read(new Uint8Array(buffer));
    if (done) return;
    await take(value);
    buffer = value.buffer;
  }
}
