import type { UploadOptions } from './put-file';
import { sealFileForUpload } from './seal-file';
import { uploadFile } from './upload';

interface SealedUpload {
  /** Opens the file; it belongs into sealed messages only. */
  link: string;
  /** Where the sealed file lies. */
  getUrl: string;
  sealed: Blob;
}

/** Seals a file and puts it where everybody who gets the link can fetch it. */
export async function uploadSealed(file: Blob, options: UploadOptions): Promise<SealedUpload> {
  const { uploadBlob, uploadName, uploadMime, finish } = await sealFileForUpload(file);
  options.signal?.throwIfAborted();
  const { getUrl } = await uploadFile(uploadBlob, uploadName, uploadMime, options);
  return { link: finish(getUrl), getUrl, sealed: uploadBlob };
}
