import { create } from 'zustand';
import { showToast } from '../../kit/toast';
import { errorText, Failure } from '../../platform/failure';
import { resolveTelegramBotToken } from '../../platform/settings';
import { useStickers } from './sticker-packs';
import { fetchTelegramStickerPack, parseStickerPackName } from './telegram-pack';

interface PackImport {
  isOpen: boolean;
  /** What the user has typed. */
  link: string;
  title: string;
  /** How far a running import is. */
  status: string | null;
  error: string;
}

const CLOSED: PackImport = { isOpen: false, link: '', title: '', status: null, error: '' };

/** An import goes on, and its form waits, while the user looks at other things. */
export const usePackImport = create<PackImport>(() => CLOSED);

export function importFromTelegram(): Promise<void> {
  return run(async ({ link, title }) => {
    const token = resolveTelegramBotToken();
    if (!token) throw new Failure('telegram_without_token');
    usePackImport.setState({ status: 'Загрузка пака…' });
    const found = await fetchTelegramStickerPack(link, {
      token,
      onProgress: (done, total) => usePackImport.setState({ status: `Стикеры ${done}/${total}…` }),
    });
    const { shortName: tgShortName, total } = found;
    const options = { tgShortName, total };
    const { importBlobsAsPack } = useStickers.getState();
    const pack = await importBlobsAsPack(title.trim() || found.title, found.stickers, options);
    const { length } = pack.stickers;
    if (length < total) {
      showToast(
        `Скачалось ${length} из ${total} стикеров. Остальные придут, если скачать пак ещё раз.`,
      );
    }
  });
}

export function importFiles(files: readonly File[]): Promise<void> {
  return run(async ({ link, title }) => {
    const tgShortName = parseStickerPackName(link) ?? undefined;
    const fileTitle = files[0]?.name.replace(/\.[^.]+$/, '') ?? '';
    const items = files.map((blob) => ({ blob, name: blob.name }));
    const { importBlobsAsPack } = useStickers.getState();
    await importBlobsAsPack(title.trim() || tgShortName || fileTitle, items, { tgShortName });
  });
}

/** One at a time. */
async function run(job: (form: PackImport) => Promise<void>): Promise<void> {
  const form = usePackImport.getState();
  if (form.status !== null) return;
  usePackImport.setState({ status: 'Импорт…', error: '' });
  try {
    await job(form);
    usePackImport.setState(CLOSED);
  } catch (error) {
    usePackImport.setState({ status: null, error: errorText(error) });
  }
}
