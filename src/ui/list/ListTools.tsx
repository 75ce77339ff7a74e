import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { IconButton } from '../../kit/IconButton';
import { useMenuButton } from '../../kit/menu-button';
import { openPeopleMap } from '../../location/ui/PeopleMap';
import { Icon } from '../../visuals/icons';
import type { OpenForm } from './ChatList';
import './ListTools.css';

interface ListToolsProps {
  query: string;
  onQuery: (query: string) => void;
  onArchive: () => void;
  onForm: (form: OpenForm) => void;
}

export function ListTools({ query, onQuery, onArchive, onForm }: ListToolsProps) {
  const { menu, closeMenu, buttonEvents } = useMenuButton(({ left, bottom }) => ({
    x: left,
    y: bottom,
  }));
  return (
    <div className="list-tools">
      <IconButton
        icon="more"
        title="Меню"
        aria-label="Меню: новый разговор, группа, архив"
        aria-haspopup="menu"
        aria-expanded={menu !== null}
        {...buttonEvents}
      />
      <label className="list-tools-search">
        <Icon name="search" size={16} />
        <input
          type="search"
          placeholder="чаты, сообщения, люди"
          aria-label="Поиск чатов, сообщений и людей"
          value={query}
          onChange={(event) => onQuery(event.target.value)}
        />
      </label>
      {menu && (
        <ContextMenu {...menu} items={menuItems({ onArchive, onForm })} onClose={closeMenu} />
      )}
    </div>
  );
}

function menuItems({
  onArchive,
  onForm,
}: Pick<ListToolsProps, 'onArchive' | 'onForm'>): MenuItem[] {
  return [
    { id: 'archive', label: 'Архив', onClick: onArchive },
    { id: 'add-contact', label: 'Поиск контактов', onClick: () => onForm({ name: 'addContact' }) },
    {
      id: 'create-room',
      label: 'Создать канал или чат',
      onClick: () => onForm({ name: 'createRoom' }),
    },
    { id: 'map', label: 'Карта', onClick: openPeopleMap },
  ];
}
