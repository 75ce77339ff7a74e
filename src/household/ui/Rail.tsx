/*
 * Lists the cabins and is the way into them. A press on a row goes to enter, which joins at once
 * or keeps the id in lockedId; that id opens a modal form, whose submit joins with the password.
 * What the list shows depends on the time as well as on the store, so a ticker redraws it. The
 * create actions in the rows and in the household menu make nothing themselves: they move the
 * focus to the form for a new cabin below the list.
 */
import { useRef, useState } from 'react';
import { Button } from '../../kit/Button';
import { Choice } from '../../kit/Choice';
import { ModalCard } from '../../kit/ModalCard';
import { Icon } from '../../visuals/icons';
import { joinChannel } from '../absent';
import { isChannelMuted, orderChannels } from '../channel-prefs';
import { createChannel } from '../channels';
import { lobbyByChannel } from '../invitations';
import { hasChannelPassword } from '../passwords';
import type { ChannelKind } from '../types';
import { ChannelRow } from './ChannelRow';
import { FieldForm } from './FieldForm';
import { HouseholdMenu } from './HouseholdMenu';
import { OwnName } from './OwnName';
import { report } from './report';
import { KINDS } from './texts';
import { useRooms, useTicker } from './use-rooms';
import './Rail.css';

/** People leave the list, and cabins stop being muted, without any news. */
const LOOK_MS = 5000;

/** The household and its cabins. */
export function Rail() {
  const { channels, channelPrefs, channelId, lobby } = useRooms(
    'channels',
    'channelPrefs',
    'channelId',
    'lobby',
  );
  useTicker(true, LOOK_MS);
  /** The cabin that asks for its password. */
  const [lockedId, setLockedId] = useState<string | null>(null);
  const newCabinRef = useRef<HTMLDivElement>(null);
  // One moment for the whole render, so that the people inside and the muted cabins are judged by
  // the same time.
  const now = Date.now();
  const inside = lobbyByChannel(lobby, now);
  // The cabin that the user is in stays in the list even when muted. Others are left out only if
  // hideMuted is on and the mute still holds at this moment, so they come back by themselves on a
  // later tick.
  const isShown = (id: string) =>
    id === channelId || !channelPrefs.hideMuted || !isChannelMuted(channelPrefs, id, now);

  // Only asks whether a password is set. Whether the typed one is right comes out of joinChannel,
  // called from the modal.
  function enter(id: string): void {
    if (hasChannelPassword(id)) setLockedId(id);
    else void report(joinChannel(id));
  }
  // Reaches the input through the wrapper around the form, so neither NewCabin nor FieldForm has
  // to hand out a ref.
  const nameCabin = () => newCabinRef.current?.querySelector('input')?.focus();

  return (
    <nav className="rooms-rail" aria-label="Каюты">
      <HouseholdHead onCreate={nameCabin} />
      <h3>Каюты</h3>
      <ul>
        {orderChannels(channels, channelPrefs.pinned)
          .filter(({ id }) => isShown(id))
          .map((channel) => (
            <ChannelRow
              key={channel.id}
              channel={channel}
              inside={inside.get(channel.id) ?? []}
              onEnter={() => enter(channel.id)}
              onCreate={nameCabin}
            />
          ))}
      </ul>
      <div ref={newCabinRef}>
        <NewCabin />
      </div>
      <h3>Вы</h3>
      <OwnName />
      {lockedId !== null && (
        <ModalCard label="Каюта под паролем" onClose={() => setLockedId(null)}>
          <h2>Каюта под паролем</h2>
          <FieldForm
            label="Пароль"
            action="Войти"
            isNew
            password="off"
            onSubmit={async (password) => {
              // The modal closes only after a join that worked. After a failure lockedId stays, so
              // the user can try again, and the form gets the same answer.
              const isIn = await report(joinChannel(lockedId, password));
              if (isIn) setLockedId(null);
              return isIn;
            }}
          >
            <Button onClick={() => setLockedId(null)}>Отмена</Button>
          </FieldForm>
        </ModalCard>
      )}
    </nav>
  );
}

function HouseholdHead({ onCreate }: { onCreate: () => void }) {
  // The title falls back from the family name to the space of the linked server, and then to a
  // general text. With || an empty name is passed over too.
  const { familyName, link } = useRooms('familyName', 'link');
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button
        type="button"
        className="rooms-household"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <span>
          <small>Семья</small>
          <b>{familyName || link.server?.space || 'Это устройство'}</b>
        </span>
        <Icon name={isOpen ? 'arrow-up' : 'arrow-down'} size={16} />
      </button>
      {isOpen && <HouseholdMenu onCreate={onCreate} onClose={() => setOpen(false)} />}
    </>
  );
}

function NewCabin() {
  // Kept beside the form and not reset on submit, so the next cabin starts with the type chosen
  // last.
  const [kind, setKind] = useState<ChannelKind>('voice');
  return (
    <FieldForm
      label="Название каюты"
      placeholder="Новая каюта"
      maxLength={40}
      action="Создать"
      isNew
      onSubmit={(name) => report(createChannel(name, kind))}
    >
      <Choice label="Тип каюты" options={KINDS} value={kind} onChange={setKind} />
    </FieldForm>
  );
}
