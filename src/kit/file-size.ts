/**
 * Divides a byte count by 1024 until it fits a unit, so that 1536 reads as 1.5 КБ.
 */
const STEP = 1024;

/** A file's size as people read it. */
export function formatFileSize(bytes: number, kilobyteDigits = 1): string {
  if (bytes < STEP) return `${Math.round(bytes)} Б`;
  const size = bytes / STEP;
  if (size < STEP) return `${size.toFixed(kilobyteDigits)} КБ`;
  if (size < STEP ** 2) return `${(size / STEP).toFixed(1)} МБ`;
  return `${(size / STEP ** 2).toFixed(2)} ГБ`;
}
