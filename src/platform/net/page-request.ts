import { heard } from './fetched-file';

const SILENCE_LIMIT_MS = 60_000;

/**
 * Runs a request of the page's own client. It ends when nothing comes for so long, however long it
 * takes as a whole, and at the latest with `use`.
 */
export async function withPageRequest<Result>(
  url: string,
  { signal, ...init }: Pick<RequestInit, 'redirect' | 'headers'> & { signal?: AbortSignal },
  use: (response: Response, pieces: AsyncIterable<Uint8Array<ArrayBuffer>>) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const giveUp = () => controller.abort(new Error('timeout: nothing came for 60 s'));
  let timer = setTimeout(giveUp, SILENCE_LIMIT_MS);

  async function* listen(reader?: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>) {
    while (reader) {
      const { done, value } = await heard(reader.read(), signal);
      if (done) return;
      clearTimeout(timer);
      // The time that the page takes for a piece isn't the server's.
      yield value;
      timer = setTimeout(giveUp, SILENCE_LIMIT_MS);
    }
  }

  try {
    const either = signal ? AbortSignal.any([signal, controller.signal]) : controller.signal;
    const response = await heard(fetch(url, { signal: either, ...init }), signal);
    return await use(response, listen(response.body?.getReader()));
  } finally {
    clearTimeout(timer);
    controller.abort();
  }
}
