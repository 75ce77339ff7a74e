/*
 * Draws the menu for one person in the cabin. Volume, mute, video, note and nickname are the
 * user's own preferences about that person, written straight through updatePersonPrefs and read
 * back on the next render. Messages and calls are left to the main client. Moderation and the
 * household role appear only when the role checks allow them; moderation sends requests and tells
 * their outcome through report, and does not change the person's state here.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { Range } from '../../kit/Range';
import { Select } from '../../kit/Select';
import { ToggleRow } from '../../kit/SettingsRow';
import { TextArea } from '../../kit/TextField';
import { openMainClient } from '../absent';
import { personPrefs, updatePersonPrefs } from '../people';
import {
  canModerate,
  hasRoomPermission,
  type ModerationAction,
  ROLE_LABELS,
  requestModeration,
  roleOf,
} from '../roles';
import type { RoomsParticipant } from '../types';
import { FieldForm } from './FieldForm';
import { RoleSelect } from './RoleSelect';
import { report } from './report';
import { nameOf } from './texts';
import { useRooms } from './use-rooms';
import './PersonMenu.css';

interface PersonMenuProps {
  person: RoomsParticipant;
  onMention: (name: string) => void;
}

/** How the user hears and sees somebody, and what can be asked of them. */
export function PersonMenu({ person, onMention }: PersonMenuProps) {
  // Two ids are in play: peerId keys the preferences and the moderation requests, while deviceId
  // keys the roles. The role choice is drawn only when there is a deviceId to assign it to.
  const { peerId, deviceId, name } = person;
  // ownId is this device, whose right over the person canModerate weighs. 'people' is subscribed
  // to but not read: personPrefs and nameOf below are plain calls, and without the subscription
  // the slider and switches would not redraw with their new values.
  const { roles, deviceId: ownId } = useRooms('roles', 'deviceId', 'people');
  // Volume and the two switches are controlled, so each change is stored at once. The note only
  // seeds its text area and is stored when the focus leaves it, which spares an update for each
  // key press.
  const { volume, muted, videoOff, nickname, note } = personPrefs(peerId);
  // This may differ from the name the person goes by in the household, and the menu then shows
  // both. A mention uses the household name, since the others do not know the user's nickname for
  // somebody.
  const shownName = nameOf(person);
  // Shared by the message and the call button: the client is opened without an argument, so
  // neither the person nor the choice between the two is passed on.
  const openClient = () => void report(openMainClient());
  return (
    <fieldset className="rooms-person" aria-label={`Настройки: ${shownName}`}>
      <p>
        {ROLE_LABELS[roleOf(roles, deviceId)]}
        {shownName !== name && ` · в семье: ${name}`}
        {note && <small>Заметка: {note}</small>}
      </p>
      <div className="rooms-buttons">
        <Button icon="edit" onClick={() => onMention(name)}>
          Упомянуть
        </Button>
        <Button icon="chat" onClick={openClient}>
          Написать сообщение
        </Button>
        <Button icon="phone" onClick={openClient}>
          Начать звонок
        </Button>
      </div>
      <p className="rooms-note">
        Сообщения и звонки один на один – в клиенте Kinvora, он откроется отдельно.
      </p>
      <div className="captioned">
        Громкость пользователя · {volume}%
        <Range
          aria-label={`Громкость: ${shownName}`}
          max={200}
          step={5}
          value={volume}
          onChange={({ target }) => updatePersonPrefs(peerId, { volume: target.valueAsNumber })}
        />
      </div>
      <div>
        <ToggleRow
          title="Заглушить"
          checked={muted}
          onChange={(isOn) => updatePersonPrefs(peerId, { muted: isOn })}
        />
        <ToggleRow
          title="Отключить видео"
          checked={videoOff}
          onChange={(isOn) => updatePersonPrefs(peerId, { videoOff: isOn })}
        />
      </div>
      <details>
        <summary>Заметка и никнейм</summary>
        <TextArea
          caption="Заметка – видна только вам"
          rows={2}
          maxLength={500}
          defaultValue={note}
          onBlur={({ target }) => updatePersonPrefs(peerId, { note: target.value })}
        />
        <FieldForm
          label="Никнейм – как вы его видите"
          hasCaption
          initial={nickname}
          placeholder={name}
          maxLength={40}
          action="Сохранить"
          onSubmit={async (text) => {
            // Stored at once, with no outcome to wait for, so nothing goes through report. The
            // form still expects a promise of success, as it gets from report elsewhere, hence the
            // async function and the plain true.
            updatePersonPrefs(peerId, { nickname: text });
            return true;
          }}
        />
      </details>
      <Button icon="shield" disabled title="Сквозного шифрования в каютах пока нет">
        Просмотреть код подтверждения – появится со сквозным шифрованием кают
      </Button>
      {canModerate(roles, ownId, deviceId) && <Moderation peerId={peerId} name={shownName} />}
      {hasRoomPermission('roles.assign') && deviceId && (
        <div className="captioned">
          Роль в семье
          <RoleSelect label="Роль в семье" deviceId={deviceId} />
        </div>
      )}
    </fieldset>
  );
}

/** What a button asks for, and what is said after the name then. */
const REQUESTS: readonly [ModerationAction, string, string][] = [
  ['mute', 'Выключить микрофон', ': микрофон выключен.'],
  ['deafen', 'Выключить звук', ': звук выключен.'],
  ['disconnect', 'Отключить', ' отключён от каюты.'],
  ['remove', 'Убрать из каюты', ' убран из каюты на 5 минут.'],
];

/**
 * Sends each action to the person's device as a request. The success text is the name and the tail
 * from REQUESTS with nothing between them, so each tail brings its own colon or leading space: 'x'
 * with 'mute' gives 'x: микрофон выключен.'.
 */
function Moderation({ peerId, name }: { peerId: string; name: string }) {
  const { channels, channelId } = useRooms('channels', 'channelId');
  // The empty id belongs to the prompt that heads the list. It keeps the move button disabled
  // until a real cabin is picked.
  const [targetId, setTargetId] = useState('');
  // The current cabin is left out, as a move into it would change nothing. If no other is left,
  // the whole move row goes. Channels serve as options unchanged, because they carry the id and
  // name that the list needs.
  const others = channels.filter(({ id }) => id !== channelId);
  return (
    <fieldset className="rooms-moderation" aria-label="Модерация">
      <small>Для владельца и взрослых</small>
      <div className="rooms-buttons">
        {REQUESTS.map(([action, label, success]) => (
          <Button
            key={action}
            onClick={() => void report(requestModeration(peerId, action), `${name}${success}`)}
          >
            {label}
          </Button>
        ))}
      </div>
      {others.length > 0 && (
        <div className="rooms-move">
          <Select
            label="Переместить в каюту"
            options={[{ id: '', name: 'Переместить в каюту…' }, ...others]}
            value={targetId}
            onChange={setTargetId}
          />
          <Button
            disabled={!targetId}
            onClick={() =>
              void report(
                requestModeration(peerId, 'move', targetId),
                `${name} переходит в другую каюту.`,
              )
            }
          >
            Переместить
          </Button>
        </div>
      )}
      <p className="rooms-note">
        Это просьба к его устройству: приложение слушается, сервер пока не проверяет.
      </p>
    </fieldset>
  );
}
