import { bytesToBase64 } from '../../common/bytes';
import { createQueues } from '../../common/queues';
import { showToast } from '../../kit/toast';
import { showFile } from './file-list';
import { CHUNK_BYTES, type DeskMessage, MAX_FILE_BYTES } from './messages';
import { createPace } from './pace';

/** So much of a file is read at once. */
const SLICE_BYTES = 100 * CHUNK_BYTES;
/** A click waits behind this: a quarter of a second on a line of 2 Mbit/s. */
const MOST_WAITING_BYTES = 64_000 - 2 * CHUNK_BYTES;
const NOT_OPEN = 'Канал ещё не открыт';

interface SenderOptions {
  life: AbortSignal;
  send(message: DeskMessage): boolean;
  /** Resolves when so little waits in the channel, or with false when that is closed. */
  drain(mostBytes: number): Promise<boolean>;
}

/** Sends files one after the other: the first is there sooner, and no click waits behind many. */
export function createFileSender({ life, send, drain }: SenderOptions) {
  const queues = createQueues();

  /** Null when it has left, else why not. */
  return async function sendFile(file: File): Promise<string | null> {
    if (file.size < 1 || file.size > MAX_FILE_BYTES) return 'Файл пустой или больше 100 МБ';
    if (!(await drain(MOST_WAITING_BYTES))) return NOT_OPEN;
    // Seen while it waits for its turn, too: else it would be sent twice.
    const wish = new AbortController();
    const show = showFile(file.name, () => wish.abort());
    return queues.run('files', () => sendNow(file, show, wish.signal));
  };

  async function sendNow(
    file: File,
    show: ReturnType<typeof showFile>,
    unwanted: AbortSignal,
  ): Promise<string | null> {
    const { name, size } = file;
    const unsent = `«${name}»: файл не отправлен.`;
    try {
      const onSent = (sent: number) => show({ percent: Math.floor((100 * sent) / size) });
      if (await transfer(file, unwanted, onSent)) {
        show({ percent: 100, note: 'Файл отправлен.' });
        return null;
      }
    } catch {
      // The channel has just been closed.
    }
    show({ note: 'Файл не отправлен.' });
    if (unwanted.aborted) return null;
    // The session's own window has gone.
    if (!life.aborted) return unsent;
    showToast(unsent);
    return null;
  }

  async function transfer(
    file: File,
    unwanted: AbortSignal,
    onSent: (bytes: number) => void,
  ): Promise<boolean> {
    if (unwanted.aborted) return false;
    const id = crypto.randomUUID().replaceAll('-', '').slice(0, 16);
    const { size } = file;
    if (!send({ t: 'file', id, name: file.name || 'file', size })) return false;
    const keepPace = createPace();
    let i = 0;
    /** The other side drops a file that ends too soon. */
    const breakOff = () => {
      send({ t: 'file-end', id, n: Math.max(i, 1) });
      return false;
    };
    for (let start = 0; start < size; start += SLICE_BYTES) {
      const read = file.slice(start, start + SLICE_BYTES).arrayBuffer();
      const bytes = await read.catch(() => null);
      // Changed, or gone from the disk.
      if (!bytes) return breakOff();
      const slice = new Uint8Array(bytes);
      for (let at = 0; at < slice.length; at += CHUNK_BYTES) {
        const b64 = bytesToBase64(slice.subarray(at, at + CHUNK_BYTES));
        const askedAt = performance.now();
        const isOpen = await drain(MOST_WAITING_BYTES);
        await keepPace(performance.now() - askedAt);
        if (unwanted.aborted) return breakOff();
        if (!isOpen || !send({ t: 'chunk', id, i, b64 })) return false;
        i += 1;
        onSent(start + at);
      }
    }
    // Only what has left the channel is sent.
    return send({ t: 'file-end', id, n: i }) && drain(0);
  }
}
