import { buildAesgcmUrl } from './aesgcm-link';
import { createGcmStream } from './gcm';

const PIECE_BYTES = 4 * 1024 * 1024;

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
  const gcm = await createGcmStream(key, iv);
  const sealed: Blob[] = [];
  for (let at = 0; at < file.size; at += PIECE_BYTES) {
    const piece = await file.slice(at, at + PIECE_BYTES).arrayBuffer();
    sealed.push(new Blob([await gcm.encrypt(new Uint8Array(piece))]));
  }
  const uploadMime = 'application/octet-stream';
  return {
    uploadBlob: new Blob([...sealed, await gcm.tag()], { type: uploadMime }),
    uploadName: `${crypto.randomUUID()}.bin`,
    uploadMime,
    finish: (getUrl) => buildAesgcmUrl(getUrl, { iv, key }),
  };
}
