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
    <button type="button" onClick={() => onForm({ name: 'addContact', address: wanted })}>
      + контакт
    </button>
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
      {canInvite && addContact}
      {canInvite && (
        <>
          {' или '}
          <button type="button" onClick={() => onForm({ name: 'createRoom' })}>
            # группа
          </button>
        </>
      )}
    </div>
  );
}
