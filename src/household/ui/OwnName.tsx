/*
 * Shows the user's display name as a button that turns into a one-field form when pressed, and
 * back into the button on submit.
 */
import { useState } from 'react';
import { Icon } from '../../visuals/icons';
import { setDisplayName } from '../channels';
import { FieldForm } from './FieldForm';
import { report } from './report';
import { useRooms } from './use-rooms';

/** What the others call the user. */
export function OwnName() {
  const { displayName } = useRooms('displayName');
  const [isEditing, setEditing] = useState(false);
  return (
    <div className="rooms-own-name">
      {isEditing ? (
        <div ref={focusField}>
          <FieldForm
            label="Ваше имя"
            initial={displayName}
            maxLength={40}
            action="Сохранить"
            onSubmit={(name) => {
              // The form closes without waiting for the save; the button then shows whatever name
              // the store holds.
              setEditing(false);
              return report(setDisplayName(name));
            }}
          />
        </div>
      ) : (
        <button type="button" onClick={() => setEditing(true)}>
          <b>{displayName}</b>
          <small>изменить</small>
          <Icon name="edit" size={16} />
        </button>
      )}
      <p className="rooms-note">Одно имя на устройство: окна этого компьютера – это вы.</p>
    </div>
  );
}

/**
 * A ref callback: it gets null on unmount, hence the optional chaining. As a module-level function
 * it keeps its identity, so later renders don't run it again and select the text while the user
 * types.
 */
function focusField(form: HTMLElement | null): void {
  form?.querySelector('input')?.select();
}
