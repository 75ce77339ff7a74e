import { CloseButton } from '../../kit/IconButton';
import { Icon } from '../../visuals/icons';
import './NoteHeader.css';

export function NoteHeader({ onClose }: { onClose: () => void }) {
  return (
    <header className="note-header">
      <Icon name="poop" size={22} />
      <h2>Кака</h2>
      <CloseButton onClick={onClose} />
    </header>
  );
}
