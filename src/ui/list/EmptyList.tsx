import { Button } from '../../kit/Button';
import type { OpenForm } from './ChatList';
import './EmptyList.css';

interface EmptyListProps {
  query: string;
  /** The view shows all chats, so whoever is missing can be added. */
  canInvite: boolean;
  onForm: (form: OpenForm) => void;
}

/** Says why no chat is listed, and leads to the first ones. */
export function EmptyList({ query, canInvite, onForm }: EmptyListProps) {
  const wanted = query.trim();
  const isAddress = /^[\w.+-]+(@[\w.-]*)?$/.test(wanted);
  const addContact = (
    <Button kind="primary" onClick={() => onForm({ name: 'addContact', address: wanted })}>
      + контакт
    </Button>
  );
  if (wanted) {
    return (
      <div className="empty-list">
        <p>
          {wanted.includes('@')
            ? 'Нет в вашем круге. Людей ищем по XMPP, если вы в одном пространстве.'
            : 'Ничего не нашлось'}
        </p>
        {canInvite && isAddress && addContact}
      </div>
    );
  }
  return (
    <div className="empty-list">
      <p>Нет чатов.</p>
      {canInvite && (
        <div className="empty-list-ways">
          {addContact}
          <Button onClick={() => onForm({ name: 'createRoom' })}># группа</Button>
        </div>
      )}
    </div>
  );
}
