const MEGABYTE = 1024 * 1024;

/** The largest file, sealed, that is uploaded or fetched. */
export const MAX_STORED_BYTES = 2048 * MEGABYTE;

export function formatMegabytes(bytes: number): string {
  return `${Math.round(bytes / MEGABYTE)} МБ`;
}

export function formatSize(bytes: number): string {
  if (bytes < 1024) return `${Math.round(bytes)} Б`;
  if (bytes < MEGABYTE) return `${Math.round(bytes / 1024)} КБ`;
  return `${(bytes / MEGABYTE).toFixed(1)} МБ`;
}
