/** Local links to the files that this device has sent, by message id. */
const links = new Map<string, string>();

/** Keeps the link of an own file, so that it shows without a download; ends an earlier one. */
export function rememberBlobUrl(messageId: string, url: string): void {
  const earlier = links.get(messageId);
  if (earlier && earlier !== url) URL.revokeObjectURL(earlier);
  links.set(messageId, url);
}

export function blobUrlFor(messageId: string): string | undefined {
  return links.get(messageId);
}

/** Account step: the files of one account are none of the next one's business. */
export function revokeBlobUrls(): void {
  for (const url of links.values()) URL.revokeObjectURL(url);
  links.clear();
}
