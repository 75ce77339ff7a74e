import { useState } from 'react';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { IconButton } from '../../kit/IconButton';
import { TextField } from '../../kit/TextField';
import {
  countMyCreatedRooms,
  createMucRoom,
  QUOTA_CHANNELS,
  QUOTA_GROUPS,
} from '../../messaging/rooms/create';
import { useNewChatForm } from './useNewChatForm';
import './list-form.css';

const KINDS = [
  { kind: 'group', label: 'Чат', icon: 'members', placeholder: 'Название группы' },
  { kind: 'channel', label: 'Канал', icon: 'channel', placeholder: 'Название канала' },
] as const;

/** Makes a group or a channel and opens it. */
export function CreateRoomPopover({ onDone }: { onDone: () => void }) {
  const groups = useSession((session) => countMyCreatedRooms(session.contacts).groups);
  const channels = useSession((session) => countMyCreatedRooms(session.contacts).channels);
  const [chosen, setChosen] = useState<(typeof KINDS)[number]>(KINDS[0]);
  const [name, setName] = useState('');
  const { formRef, isBusy, onSubmit } = useNewChatForm({
    make: () => createMucRoom(name.trim(), chosen.kind),
    onDone,
  });

  return (
    <form ref={formRef} className="list-form" onSubmit={onSubmit}>
      <div className="list-form-kinds">
        {KINDS.map((entry) => (
          <Button
            key={entry.kind}
            icon={entry.icon}
            aria-pressed={entry === chosen}
            onClick={() => setChosen(entry)}
          >
            {entry.label}
          </Button>
        ))}
      </div>
      <TextField
        placeholder={chosen.placeholder}
        aria-label={chosen.placeholder}
        disabled={isBusy}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <IconButton
        type="submit"
        title="Создать"
        icon="check"
        kind="primary"
        disabled={isBusy || !name.trim()}
      />
      <small>
        Группы {groups}/{QUOTA_GROUPS} · Каналы {channels}/{QUOTA_CHANNELS}
      </small>
    </form>
  );
}
