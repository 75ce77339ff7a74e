import { useState } from 'react';
import { flushSync } from 'react-dom';
import { useChatPrefs } from '../../chats/chat-prefs';
import { ContextMenu } from '../../kit/ContextMenu';
import { menuEvents } from '../../kit/long-press';
import { walkGrid } from '../../kit/walk-grid';
import { folderChipMenuItems, orderFolders } from './folder-menus';
import './FolderChips.css';

interface FolderChipsProps {
  /** The id of the shown folder; null shows all chats. */
  selected: string | null;
  onSelect: (id: string | null) => void;
}

export function FolderChips({ selected, onSelect }: FolderChipsProps) {
  const folders = useChatPrefs((prefs) => prefs.folders);
  const [menu, setMenu] = useState<{ x: number; y: number; id: string } | null>(null);
  return (
    <div
      className="folder-chips"
      role="tablist"
      aria-label="Папки"
      onKeyDown={walkGrid}
      onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
    >
      {[{ id: null, name: 'Все' }, ...orderFolders(folders)].map(({ id, name }) => (
        <button
          key={id}
          type="button"
          role="tab"
          className="folder-chip"
          aria-selected={id === selected}
          tabIndex={id === selected ? 0 : -1}
          onClick={({ currentTarget }) => {
            // The chosen one is wider.
            flushSync(() => onSelect(id));
            currentTarget.scrollIntoView({ block: 'nearest', inline: 'nearest' });
          }}
          {...menuEvents((at) => id && setMenu({ id, ...at }))}
        >
          {name}
        </button>
      ))}
      {menu && (
        <ContextMenu
          x={menu.x}
          y={menu.y}
          items={folderChipMenuItems(menu.id)}
          onClose={() => setMenu(null)}
        />
      )}
    </div>
  );
}
