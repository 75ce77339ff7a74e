import { buildAesgcmUrl } from './aesgcm-link';
import { createGcmStream, importGcmKeys } from './gcm';
import { createPieceLine } from './pieces';
import { piecesOf } from './stream-pieces';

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
  // Not into memory of its own, though that is quicker: in Chromium such a read sometimes never ends, and
  // older Safaris have none.
  for await (const piece of piecesOf(file.stream())) await line.take(piece);
  await line.end();
  const uploadMime = 'application/octet-stream';
  return {
    uploadBlob: await line.finish(uploadMime, await gcm.tag()),
    uploadName: `${crypto.randomUUID()}.bin`,
    uploadMime,
    finish: (getUrl) => buildAesgcmUrl(getUrl, { iv, key }),
  };
}
