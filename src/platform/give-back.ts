/** So much passes through a page before its browser has to tidy up. */
const PASSED_BYTES = 16 * 1024 * 1024;
/** So much that a browser looks at once for what nobody uses any more. For 96 MB Chromium takes its time. */
const ENOUGH_BYTES = 256 * 1024 * 1024;

let passedBytes = 0;

/** For whoever passes a large file on piece by piece: frees one at once. Browsers let many gather. */
export function giveBack({ buffer }: Uint8Array<ArrayBuffer>): void {
  passedBytes += buffer.byteLength;
  if (buffer.byteLength > 0) buffer.transfer?.(0);
  if (passedBytes < PASSED_BYTES) return;
  passedBytes = 0;
  askForMemory();
}

/**
 * What was made of the pieces would stay in memory long after its last use: a page whose own memory is
 * free sees no reason to tidy up. This takes none, because nobody writes into it.
 */
function askForMemory(): void {
  try {
    new ArrayBuffer(ENOUGH_BYTES).transfer?.(0);
  } catch {
    // So little is left that the browser tidies up by itself.
  }
}
