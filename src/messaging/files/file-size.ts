const MEGABYTE = 1024 * 1024;

/** The largest file, sealed, that is uploaded or fetched. */
export const MAX_STORED_BYTES = 2048 * MEGABYTE;

export function formatMegabytes(bytes: number): string {
  return `${Math.round(bytes / MEGABYTE)} МБ`;
}
