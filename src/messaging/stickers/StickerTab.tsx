import { useEffect, useMemo } from 'react';
import { showToast } from '../../kit/toast';
import { walkGrid } from '../../kit/walk-grid';
import { appLog } from '../../platform/log';
import { PackImportForm } from './PackImportForm';
import { usePackImport } from './pack-import';
import { StickerPicture } from './StickerPicture';
import {
  FAVORITES_PACK_ID,
  getStickerBlob,
  type StickerItem,
  type StickerPack,
  useStickers,
} from './sticker-packs';
import './StickerTab.css';

const TAB_TITLE_LENGTH = 14;

const showTab = (tab: HTMLElement | null) => tab?.scrollIntoView({ inline: 'nearest' });

interface StickerTabProps {
  onSticker: (sticker: StickerItem, picture: Blob) => void;
}

/** The user's packs, one of which is open. */
export function StickerTab({ onSticker }: StickerTabProps) {
  const packs = useStickers((stickers) => stickers.packs);
  const favorites = useStickers((stickers) => stickers.favorites);
  const activePackId = useStickers((stickers) => stickers.activePackId);
  const isImporting = usePackImport((form) => form.isOpen);
  const showsFavorites = activePackId === FAVORITES_PACK_ID;
  const shownPack = packs.find(({ id }) => id === activePackId) ?? packs[0];

  const shown = useMemo(() => {
    if (!showsFavorites) return shownPack?.stickers ?? [];
    const all = new Map(packs.flatMap(({ stickers }) => stickers.map((item) => [item.id, item])));
    return favorites.flatMap((id) => all.get(id) ?? []);
  }, [showsFavorites, shownPack, packs, favorites]);

  useEffect(() => {
    const keys = [...packs.flatMap((pack) => coverOf(pack) ?? []), ...shown];
    void useStickers.getState().loadPreviews(keys.map(({ blobKey }) => blobKey));
  }, [packs, shown]);

  async function choose(sticker: StickerItem): Promise<void> {
    const picture = await getStickerBlob(sticker.blobKey);
    if (!picture) {
      showToast('Стикер не найден в кэше – переимпортируйте пак');
      return;
    }
    const { id, mime } = sticker;
    appLog.info('media', 'sticker click', { id, mime, type: picture.type, size: picture.size });
    onSticker(sticker, picture);
  }

  return (
    <>
      <PackBar />
      <div className="sticker-scroll">
        {isImporting && <PackImportForm shownPack={shownPack} />}
        {shown.length > 0 ? (
          <div className="sticker-grid" role="toolbar" aria-label="Стикеры" onKeyDown={walkGrid}>
            {shown.map((sticker, index) => (
              <StickerCell
                key={sticker.id}
                sticker={sticker}
                isFirst={index === 0}
                isFavorite={favorites.includes(sticker.id)}
                onChoose={() => void choose(sticker)}
              />
            ))}
          </div>
        ) : (
          <p className="sticker-none">
            {showsFavorites
              ? 'Нет избранных. Наведи на стикер и нажми ★'
              : 'Нет стикеров. Нажмите ＋ и вставьте ссылку t.me/addstickers/… или выберите свои файлы'}
          </p>
        )}
      </div>
    </>
  );
}

function PackBar() {
  const packs = useStickers((stickers) => stickers.packs);
  const activePackId = useStickers((stickers) => stickers.activePackId);
  const hasFavorites = useStickers((stickers) => stickers.favorites.length > 0);
  const isImporting = usePackImport((form) => form.isOpen);
  const { setActivePack } = useStickers.getState();
  const isKnown = packs.some(({ id }) => id === activePackId) || activePackId === FAVORITES_PACK_ID;
  const shownId = isKnown ? activePackId : packs[0]?.id;
  return (
    <nav className="pack-bar" aria-label="Паки">
      {/* Most mice have no wheel for sideways. */}
      <div onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}>
        {hasFavorites && (
          <button
            type="button"
            className="pack-tab"
            title="Избранные стикеры"
            aria-current={activePackId === FAVORITES_PACK_ID}
            onClick={() => setActivePack(FAVORITES_PACK_ID)}
          >
            <span>⭐</span> Избранное
          </button>
        )}
        {packs.map((pack) => (
          <button
            key={pack.id}
            ref={pack.id === shownId ? showTab : undefined}
            type="button"
            className="pack-tab"
            title={`${pack.title} (${pack.stickers.length})`}
            aria-current={pack.id === shownId}
            onClick={() => setActivePack(pack.id)}
          >
            <PackCover pack={pack} />
            {shortTitle(pack.title)}
          </button>
        ))}
      </div>
      <button
        type="button"
        className="pack-tab add"
        title="Добавить пак"
        aria-label="Добавить пак"
        aria-expanded={isImporting}
        onClick={() => usePackImport.setState({ isOpen: !isImporting, error: '' })}
      >
        ＋
      </button>
    </nav>
  );
}

function PackCover({ pack }: { pack: StickerPack }) {
  const cover = coverOf(pack);
  return cover && <StickerPicture sticker={cover} waiting={pack.tgShortName ? '✈️' : '📁'} />;
}

interface StickerCellProps {
  sticker: StickerItem;
  isFirst: boolean;
  isFavorite: boolean;
  onChoose: () => void;
}

function StickerCell({ sticker, isFirst, isFavorite, onChoose }: StickerCellProps) {
  const name = sticker.name ?? sticker.id;
  const starTitle = isFavorite ? 'Убрать из избранного' : 'В избранное';
  const tabIndex = isFirst ? 0 : -1;
  return (
    <div className="sticker-cell">
      <button
        type="button"
        className="sticker"
        title={name}
        aria-label={name}
        tabIndex={tabIndex}
        onClick={onChoose}
      >
        <StickerPicture sticker={sticker} waiting="…" />
      </button>
      <button
        type="button"
        className="sticker-star"
        title={starTitle}
        aria-label={starTitle}
        aria-pressed={isFavorite}
        tabIndex={tabIndex}
        onClick={() => useStickers.getState().toggleFavorite(sticker.id)}
      >
        {isFavorite ? '★' : '☆'}
      </button>
    </div>
  );
}

function coverOf({ stickers, coverId }: StickerPack): StickerItem | undefined {
  return stickers.find(({ id }) => id === coverId) ?? stickers[0];
}

function shortTitle(title: string): string {
  const letters = [...title];
  if (letters.length <= TAB_TITLE_LENGTH) return title;
  return `${letters.slice(0, TAB_TITLE_LENGTH).join('').trim()}…`;
}
