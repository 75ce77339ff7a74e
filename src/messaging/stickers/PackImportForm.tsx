import { type KeyboardEvent, useRef } from 'react';
import { Button } from '../../kit/Button';
import { askFirst } from '../../kit/question';
import { TextField } from '../../kit/TextField';
import { TELEGRAM_RELAY_URL } from '../../platform/build';
import { isMobileShell } from '../../platform/detect';
import { openSettings } from '../../platform/settings';
import { importFiles, importFromTelegram, usePackImport } from './pack-import';
import { BOT_TOKEN_FIELD } from './StickerBotSettings';
import { type StickerPack, useStickers } from './sticker-packs';
import './PackImportForm.css';

const ACCEPTED = 'image/*,video/webm,.webp,.png,.gif,.jpg,.jpeg,.webm';
const EXAMPLE = 'https://t.me/addstickers/Cats';

/** Where packs come from, and go. */
export function PackImportForm({ shownPack }: { shownPack: StickerPack | undefined }) {
  const chooserRef = useRef<HTMLInputElement>(null);
  const { link, title, status, error } = usePackImport();
  const isBusy = status !== null;

  function download(): void {
    if (link.trim()) void importFromTelegram();
  }

  /** The composer around this form would send its text. */
  function handleKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    download();
  }

  async function removePack(pack: StickerPack): Promise<void> {
    if (await askFirst(`Удалить пак «${pack.title}»?`, 'Удалить')) {
      await useStickers.getState().removePack(pack.id);
    }
  }

  return (
    <div className="pack-import">
      <p>
        Из Telegram: вставь ссылку {EXAMPLE.replace('https://', '')} или short name. Нужен токен
        своего бота в{' '}
        <button type="button" onClick={openBotSettings}>
          Параметры → {isMobileShell() ? 'Телефон' : 'Общие'}
        </button>
        : встроенного нет.
        {TELEGRAM_RELAY_URL && ' Скачивается через прокси Orvanta, если он не отвечает – напрямую.'}
      </p>
      <TextField
        aria-label="Ссылка на пак"
        placeholder={EXAMPLE}
        autoCapitalize="none"
        autoComplete="off"
        spellCheck={false}
        disabled={isBusy}
        value={link}
        onChange={({ target }) => usePackImport.setState({ link: target.value })}
        onKeyDown={handleKey}
      />
      <TextField
        aria-label="Название пака"
        placeholder="Название (опционально)"
        autoComplete="off"
        disabled={isBusy}
        value={title}
        onChange={({ target }) => usePackImport.setState({ title: target.value })}
        onKeyDown={handleKey}
      />
      <div className="pack-import-actions">
        <Button kind="primary" disabled={isBusy || !link.trim()} onClick={download}>
          {status ?? '⬇️ Скачать из Telegram'}
        </Button>
        <Button disabled={isBusy} onClick={() => chooserRef.current?.click()}>
          Файлы…
        </Button>
        {shownPack && (
          <Button kind="danger" disabled={isBusy} onClick={() => void removePack(shownPack)}>
            Удалить пак
          </Button>
        )}
      </div>
      <input
        ref={chooserRef}
        type="file"
        accept={ACCEPTED}
        multiple
        hidden
        onChange={({ currentTarget }) => {
          const files = [...(currentTarget.files ?? [])];
          // The same files may be chosen once more.
          currentTarget.value = '';
          if (files.length > 0) void importFiles(files);
        }}
      />
      {error && (
        <p className="pack-import-error" role="alert">
          {error}
        </p>
      )}
      <small>
        Числовые id (owner/pack) Bot API не принимает – нужна ссылка addstickers. Анимированные .tgs
        кладутся как превью webp.
      </small>
    </div>
  );
}

function openBotSettings(): void {
  openSettings('general');
  // It is one of many rows there, and the dialog first takes the focus itself.
  requestAnimationFrame(() => document.getElementById(BOT_TOKEN_FIELD)?.focus());
}
