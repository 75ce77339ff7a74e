/*
 * Holds the second step of the cabin menu: a list of people to invite, a list of mute periods, or
 * a dialog for the status or the setup. `ChannelPanel` picks one by `kind`. The two lists are
 * context menus at the given place, whereas the dialogs ignore `x` and `y`. Commands go through
 * `report`, and a dialog closes itself only when its command has succeeded, so that what was typed
 * isn't lost.
 */
import { type FormEvent, useState } from 'react';
import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import { ContextMenu, type MenuItem } from '../../kit/ContextMenu';
import { ModalCard } from '../../kit/ModalCard';
import { Select } from '../../kit/Select';
import { TextField } from '../../kit/TextField';
import { muteChannel } from '../channel-prefs';
import { configureChannel } from '../channels';
import { inviteToChannel } from '../invitations';
import { roomsStore } from '../store';
import type { RoomsChannel } from '../types';
import { FieldForm } from './FieldForm';
import { report } from './report';
import { KINDS } from './texts';
import './ChannelPanel.css';

/** In minutes; 0 for good. */
const CHANNEL_MUTE_PERIODS: readonly [number, string][] = [
  [15, '15 минут'],
  [60, '1 час'],
  [480, '8 часов'],
  [1440, '24 часа'],
  [0, 'Пока не включу'],
];

/**
 * `as const` keeps the ids as literals, so that the choice fits the type of `quality`.
 */
const QUALITIES = [
  { id: '720p', name: '720p' },
  { id: '360p', name: '360p – экономит трафик' },
] as const;

/** What the menu of a cabin leads to. */
export interface PanelAt {
  /**
   * `ChannelMenu` takes its `onPanel` argument from this type, so a new kind has to be added here
   * first.
   */
  readonly kind: 'invite' | 'mute' | 'status' | 'setup';
  readonly x: number;
  readonly y: number;
}

type ChannelPanelProps = PanelAt & { channel: RoomsChannel; onClose: () => void };

export function ChannelPanel({ kind, channel, ...menu }: ChannelPanelProps) {
  // `onClose` also stays in `menu`, because the two lists pass it on with the position.
  const { onClose } = menu;
  switch (kind) {
    case 'invite':
      return <ContextMenu {...menu} items={peopleToInvite(channel.id)} />;
    case 'mute':
      return <ContextMenu {...menu} items={mutePeriods(channel.id)} />;
    case 'status':
      return <ChannelStatus channel={channel} onClose={onClose} />;
    case 'setup':
      return <ChannelSetup channel={channel} onClose={onClose} />;
    default:
      // Fails to compile when a kind is added without a case of its own.
      return kind satisfies never;
  }
}

function peopleToInvite(id: string): MenuItem[] {
  // People who are online but in no cabin have null here and so are listed too.
  const people = roomsStore.getState().lobby.filter(({ channelId }) => channelId !== id);
  if (people.length === 0) {
    const label = 'В сети нет никого, кто не в этой каюте.';
    // A disabled line explains the empty list; its `onClick` is there only to make a complete
    // item.
    return [{ id: 'nobody', label, disabled: true, onClick: () => {} }];
  }
  // Entries go by `peerId`, so two people of the same name stay apart.
  return people.map(({ peerId, name }) => ({
    ...{ id: peerId, icon: 'contact', label: name },
    onClick: () => void report(inviteToChannel(peerId, id), `${name} получил приглашение.`),
  }));
}

function mutePeriods(id: string): MenuItem[] {
  // The label doubles as the id, so no two periods may be worded alike.
  return CHANNEL_MUTE_PERIODS.map(([minutes, label]) => ({
    ...{ id: label, label },
    // The period of 480 minutes, for example, is reported as «Каюта заглушена: 8 часов.»
    onClick: () =>
      void report(muteChannel(id, minutes), `Каюта заглушена: ${label.toLowerCase()}.`),
  }));
}

interface ChannelFormProps {
  channel: RoomsChannel;
  onClose: () => void;
}

function ChannelStatus({ channel: { id, status }, onClose }: ChannelFormProps) {
  return (
    <ModalCard label="Статус каюты" onClose={onClose}>
      <h2>Статус каюты</h2>
      <FieldForm
        label="Статус каюты"
        initial={status}
        placeholder="Смотрим мультик"
        maxLength={80}
        action="Сохранить"
        onSubmit={async (text) => {
          // Trimming only picks the wording: a text of mere spaces is reported as a status taken
          // away, but the text goes to the command as typed.
          const success = text.trim() ? 'Статус каюты поставлен.' : 'Статус снят.';
          const isSet = await report(configureChannel(id, { status: text }), success);
          if (isSet) onClose();
          // The form gets the outcome too, not just the dialog.
          return isSet;
        }}
      >
        <Button onClick={onClose}>Отмена</Button>
      </FieldForm>
    </ModalCard>
  );
}

function ChannelSetup({ channel, onClose }: ChannelFormProps) {
  // A copy to edit: nothing reaches the cabin before saving, and closing the dialog drops the
  // changes. Later changes of `channel` don't overwrite what is being typed.
  const [{ name, kind, limit, quality }, setChannel] = useState(channel);
  // Merges into the latest state, so changes made in quick succession don't undo each other. An
  // emptied number field gives NaN, which the limit's handler turns into 0, that is no limit.
  const change = (patch: Partial<RoomsChannel>) => setChannel((now) => ({ ...now, ...patch }));

  async function save(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Only the four fields of this form are sent, under the id of the cabin it was opened for; the
    // status has its own dialog.
    const command = configureChannel(channel.id, { name, kind, limit, quality });
    if (await report(command, 'Каюта настроена.')) onClose();
  }

  return (
    <ModalCard label="Настроить каюту" onClose={onClose}>
      <h2>Настроить каюту</h2>
      <form className="rooms-setup" onSubmit={(event) => void save(event)}>
        <TextField
          caption="Название"
          maxLength={40}
          value={name}
          onChange={({ target }) => change({ name: target.value })}
        />
        <div className="captioned">
          Тип
          <Choice
            label="Тип"
            options={KINDS}
            value={kind}
            onChange={(next) => change({ kind: next })}
          />
        </div>
        <TextField
          caption="Сколько людей (0 – без ограничения)"
          type="number"
          min={0}
          max={99}
          value={limit}
          onChange={({ target }) => change({ limit: target.valueAsNumber || 0 })}
        />
        <div className="captioned">
          Качество камер
          <Select
            label="Качество камер"
            options={QUALITIES}
            value={quality}
            onChange={(next) => change({ quality: next })}
          />
        </div>
        <div className="modal-actions">
          <Button onClick={onClose}>Отмена</Button>
          <Button type="submit" kind="primary">
            Сохранить
          </Button>
        </div>
      </form>
    </ModalCard>
  );
}
