/** So much passes through a page before its browser has to tidy up. */
const PASSED_BYTES = 16 * 1024 * 1024;
/** More than a page may ask for before its browser looks for what nobody uses any more. */
const ENOUGH_BYTES = 96 * 1024 * 1024;
const LONGEST_WAIT_MS = 500;

const registry = new FinalizationRegistry((resolve: () => void) => resolve());

/**
 * For whoever passes a large file through the page piece by piece: call it with the length of each
 * piece, and wait for it. Left alone, browsers let several times the size of the file gather, and a
 * phone ends the application before they tidy up.
 */
export function createTidying(): (bytes: number) => Promise<void> {
  let passedBytes = 0;
  // What is new goes without the rest, so only something old tells when all is tidied up.
  let old: object = {};
  return async (bytes) => {
    passedBytes += bytes;
    if (passedBytes < PASSED_BYTES) return;
    passedBytes = 0;
    askForMemory();
    await new Promise<void>((resolve) => {
      setTimeout(resolve, LONGEST_WAIT_MS);
      registry.register(old, resolve);
      old = {};
    });
  };
}

/** It takes none, because nobody writes into it. Kept any longer, the next one would go unnoticed. */
function askForMemory(): void {
  try {
    new ArrayBuffer(ENOUGH_BYTES).transfer?.(0);
  } catch {
    // So little is left that the browser tidies up by itself.
  }
}
