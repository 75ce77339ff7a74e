import { abortable } from '../../common/abortable';
import { readWhole, startDownload } from '../net/download';
import { isSuccess } from '../net/fetch-answer';
import type { HttpClient } from '../net/http-clients';

/** A release takes a few lines. */
const MOST_FEED_BYTES = 64 * 1024;
const FEED_LIMIT_MS = 60_000;

/** What the update server has to offer. It may also send what has no end, at any speed. */
export async function readFeed(client: HttpClient, url: string): Promise<string> {
  const limit = AbortSignal.timeout(FEED_LIMIT_MS);
  const download = await startDownload(client, url);
  try {
    const { status } = download;
    if (!isSuccess(status)) {
      throw Object.assign(new Error(`HTTP ${status}`), { code: `HTTP_ERROR_${status}` });
    }
    return (await abortable(readWhole(download, MOST_FEED_BYTES), limit)).toString();
  } finally {
    download.close();
  }
}
