import { base64ToBytes } from '../../common/bytes';
import { createQueues } from '../../common/queues';
import { showToast } from '../../kit/toast';
import { createFileStore, type FileStore } from '../../messaging/files/file-store';
import { saveFile } from '../../platform/save-file';
import { showFile } from './file-list';
import { CHUNK_BYTES, type DeskMessage, MAX_ARRIVING_BYTES, MOST_FILES } from './messages';

/** The store takes it in parts of this size, and has no more than a few of them in memory. */
const PART_BYTES = 1024 * 1024;
const MOST_IN_MEMORY = 8 * PART_BYTES;

type FileMessage = Extract<DeskMessage, { t: 'file' | 'chunk' | 'file-end' }>;

interface Arriving {
  name: string;
  size: number;
  show: ReturnType<typeof showFile>;
  /** How many chunks have come. They come in order. */
  count: number;
  bytes: number;
  store: FileStore;
  /** What the store doesn't have yet. */
  part: Uint8Array<ArrayBuffer>;
  partBytes: number;
}

/** Gathers what the other side sends, and asks the user where to keep it. */
export function receiveFiles(life: AbortSignal, onQuestion: () => void) {
  const arriving = new Map<string, Arriving>();
  /** They wait for the user's answer. */
  const whole = new Set<Arriving>();
  /** The visitor has gone, and the user doesn't want what is left. */
  let isEnough = false;
  const queues = createQueues();
  life.addEventListener('abort', () => {
    for (const { name } of arriving.values()) showToast(`«${name}»: файл пришёл не целиком.`);
    arriving.clear();
  });

  return function take(message: FileMessage): void {
    if (message.t === 'file') {
      begin(message);
      return;
    }
    const file = arriving.get(message.id);
    if (!file) return;
    if (message.t === 'chunk') {
      addChunk(file, message.i, message.b64);
      return;
    }
    arriving.delete(message.id);
    const isWhole = file.count === message.n && file.count === Math.ceil(file.size / CHUNK_BYTES);
    if (!isWhole) file.show({ note: 'Файл пришёл не целиком.' });
    else if (file.bytes !== file.size) file.show({ note: 'Файл пришёл битым.' });
    else void keep(file);
  };

  function begin({ id, name, size }: Extract<FileMessage, { t: 'file' }>): void {
    arriving.delete(id);
    const show = showFile(name);
    const others = [...arriving.values(), ...whole];
    if (others.length >= MOST_FILES) {
      show({ note: 'Файл не принят: слишком много сразу.' });
      return;
    }
    if (others.reduce((sum, file) => sum + file.size, size) > MAX_ARRIVING_BYTES) {
      show({ note: 'Файл не принят: вместе больше 512 МБ.' });
      return;
    }
    const part = new Uint8Array(Math.min(size, PART_BYTES));
    const store = createFileStore(MOST_IN_MEMORY);
    arriving.set(id, { name, size, show, count: 0, bytes: 0, store, part, partBytes: 0 });
  }

  /** One question at a time. */
  async function keep(file: Arriving): Promise<void> {
    whole.add(file);
    await queues.run('save', () => save(file));
    whole.delete(file);
  }

  async function save({ name, show, store, part, partBytes }: Arriving): Promise<void> {
    if (isEnough) return;
    show({ percent: 100 });
    onQuestion();
    void store.add(part.slice(0, partBytes).buffer);
    const answer = await saveFile(await store.finish('application/octet-stream'), name);
    if (answer.ok) show({ note: 'Файл сохранён.' });
    else if (answer.canceled) {
      show({ note: 'Сохранение отменено.' });
      isEnough = life.aborted;
      if (isEnough && whole.size > 1) showToast('Остальные файлы этого сеанса не сохранены.');
    } else {
      show({ note: 'Файл не сохранился.' });
      // The session's own window has gone.
      if (life.aborted) showToast(`«${name}»: файл не сохранился.`);
    }
  }
}

/** One that has come already is passed over, and one behind a gap is lost together with the file. */
function addChunk(file: Arriving, index: number, text: string): void {
  if (index !== file.count || file.bytes >= file.size) return;
  file.count += 1;
  try {
    const bytes = base64ToBytes(text);
    if (file.partBytes + bytes.length > file.part.length) {
      void file.store.add(file.part.slice(0, file.partBytes).buffer);
      file.partBytes = 0;
    }
    file.part.set(bytes, file.partBytes);
    file.partBytes += bytes.length;
    file.bytes += bytes.length;
  } catch {
    // Its length will tell.
  }
  file.show({ percent: Math.floor((100 * file.bytes) / file.size) });
}
