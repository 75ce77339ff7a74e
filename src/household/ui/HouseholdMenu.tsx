/*
 * Builds the household's menu: the invitation, names and roles, notification settings, the user's
 * own profile and the switch that hides muted cabins. Values come from the shared rooms state, and
 * changes go back through functions whose promises are mostly passed to report, with a text for
 * success where one is wanted. The collapsible sections carry one common name, so the browser
 * closes the open one when another opens.
 */
import { Button } from '../../kit/Button';
import { ToggleRow } from '../../kit/SettingsRow';
import { copyRoomsText } from '../absent';
import { updateChannelPrefs } from '../channel-prefs';
import { setDisplayName, setHouseholdName } from '../channels';
import { roomsInviteText } from '../invitations';
import { hasRoomPermission, ROLE_LABELS, roleOf, selfRole } from '../roles';
import type { ChannelPrefs } from '../types';
import { FieldForm } from './FieldForm';
import { RoleSelect } from './RoleSelect';
import { report } from './report';
import { useRooms } from './use-rooms';
import './HouseholdMenu.css';

/**
 * The ids are typed by the preference itself, so a value that it doesn't allow fails to compile.
 * The order here is the order of the radio buttons.
 */
const NOTIFICATIONS: readonly { id: ChannelPrefs['notifications']; name: string }[] = [
  { id: 'all', name: 'Все сообщения' },
  { id: 'mentions', name: 'Только упоминания и «Позвать»' },
  { id: 'none', name: 'Ничего' },
];
/** Of the sections that share it only one is open. */
const SECTIONS = 'rooms-household-sections';

interface HouseholdMenuProps {
  /** The user wants another cabin. */
  onCreate: () => void;
  onClose: () => void;
}

/** What concerns all of the household. */
export function HouseholdMenu({ onCreate, onClose }: HouseholdMenuProps) {
  // 'roles' is named without being taken out, because hasRoomPermission and selfRole are called
  // without it; the key ties this menu to changes of roles.
  const { channelPrefs, displayName } = useRooms('channelPrefs', 'displayName', 'roles');
  return (
    <section className="rooms-household-menu" aria-label="Меню семьи">
      <Invitation />
      <HouseholdSettings />
      {hasRoomPermission('channels.manage') && (
        <button
          type="button"
          onClick={() => {
            // The menu is closed first, so whatever onCreate opens comes after that.
            onClose();
            onCreate();
          }}
        >
          Создать каюту
        </button>
      )}
      <hr />
      <details name={SECTIONS}>
        <summary>Параметры уведомлений</summary>
        <fieldset>
          <legend>Звук о сообщениях и звонках</legend>
          {NOTIFICATIONS.map(({ id, name }) => (
            <label key={id}>
              <input
                type="radio"
                name="rooms-notifications"
                checked={channelPrefs.notifications === id}
                onChange={() => void report(updateChannelPrefs({ notifications: id }))}
              />
              {name}
            </label>
          ))}
        </fieldset>
      </details>
      <details name={SECTIONS}>
        <summary>Мой профиль в семье</summary>
        <FieldForm
          label="Имя, которое видит семья"
          hasCaption
          initial={displayName}
          maxLength={40}
          action="Сохранить"
          onSubmit={(name) => report(setDisplayName(name), 'Имя сохранено.')}
        />
        <p className="rooms-note">Ваша роль: {ROLE_LABELS[selfRole()]}.</p>
      </details>
      <ToggleRow
        title="Скрыть заглушённые каюты"
        checked={channelPrefs.hideMuted}
        onChange={(hideMuted) => void report(updateChannelPrefs({ hideMuted }))}
      />
    </section>
  );
}

/**
 * Shows the invitation before it is copied: the same text goes to the paragraph and to the
 * clipboard function. Without a server in the link the text is still shown, but the button is
 * disabled.
 */
function Invitation() {
  const { link, familyName } = useRooms('link', 'familyName');
  const text = roomsInviteText(link.server, familyName);
  return (
    <details name={SECTIONS}>
      <summary>Пригласить в семью</summary>
      <p className="rooms-invitation">{text}</p>
      <Button
        icon="copy"
        disabled={!link.server}
        onClick={() => void report(copyRoomsText(text), 'Приглашение скопировано.')}
      >
        Скопировать приглашение
      </Button>
    </details>
  );
}

/**
 * Lets those with the permission rename the household, and lists a role for each known device.
 * Whoever may assign roles gets a select in each row, others get the role as plain text. The name
 * and the roles depend on two different permissions, so one may be open while the other is not.
 */
function HouseholdSettings() {
  const { familyName, roles, deviceId, displayName, lobby } = useRooms(
    'familyName',
    'roles',
    'deviceId',
    'displayName',
    'lobby',
  );
  // A Map keeps the order of insertion, so the user's own device heads the list.
  const devices = new Map([[deviceId, `${displayName} (вы)`]]);
  // The first name for a device wins. With own device a and a lobby of a, b, b, the list is a, b:
  // the own entry keeps its «(вы)», and a device that is in the lobby twice gets one row.
  for (const { deviceId: id, name } of lobby) if (!devices.has(id)) devices.set(id, name);
  return (
    <details name={SECTIONS}>
      <summary>Настройки семьи</summary>
      <FieldForm
        label="Название семьи"
        hasCaption
        initial={familyName}
        placeholder="Например, Дом"
        maxLength={60}
        action="Сохранить"
        disabled={!hasRoomPermission('channels.manage')}
        onSubmit={(name) => report(setHouseholdName(name), 'Название семьи сохранено.')}
      />
      <h4>Роли</h4>
      {Object.keys(roles).length === 0 && (
        <p className="rooms-note">
          Ролей пока нет – у всех полные права. Первая выданная роль делает вас владельцем.
        </p>
      )}
      <ul>
        {Array.from(devices, ([id, name]) => (
          <li key={id}>
            <span>{name}</span>
            {hasRoomPermission('roles.assign') ? (
              <RoleSelect label={`Роль: ${name}`} deviceId={id} />
            ) : (
              <small>{ROLE_LABELS[roleOf(roles, id)]}</small>
            )}
          </li>
        ))}
      </ul>
      <p className="rooms-note">
        Роли проверяют устройства семьи, а не сервер: честное приложение слушается. Настоящую
        проверку даст сервер выдачи токенов.
      </p>
    </details>
  );
}
