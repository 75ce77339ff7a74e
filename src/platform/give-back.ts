/** For whoever passes a large file on piece by piece: frees one at once. Browsers let many gather. */
export function giveBack({ buffer }: Uint8Array<ArrayBuffer>): void {
  if (buffer.byteLength > 0) buffer.transfer?.(0);
}
