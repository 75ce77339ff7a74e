import { chatName } from '../../chats/chat-name';
import { Button } from '../../kit/Button';
import { SettingsRow, ToggleRow } from '../../kit/SettingsRow';
import { useSettings } from '../../platform/settings';
import { isGeoAllowed, setGeoDenied, setGeoSharing, useGeoChoice } from '../choice';
import { useGeoShare } from '../state';
import { openPeopleMap, useFriends, useGeoStatus } from './PeopleMap';
import './PeopleMap.css';

/** Who sees where the user is, in the settings. */
export function GeoSection() {
  const { isSharing } = useGeoChoice();
  const hasFix = useGeoShare((share) => share.hasFix);
  const status = useGeoStatus();
  const people = useFriends();
  return (
    <>
      <ToggleRow
        title="Делиться местом"
        description="Выключено, пока вы сами не включите. Точку видят свои из списка ниже – снимите галочку у того, кому не надо. В каюте её видят и те, кого в списке нет. Кто появится позже, увидит вас, когда галочку поставите вы. Другие ваши устройства сообщают место сами: там свой выбор. Телефон сообщает место, только пока Orvanta на экране."
        checked={isSharing}
        onChange={setGeoSharing}
      />
      <SettingsRow title="GPS" description={status}>
        <span className={hasFix ? 'geo-status live' : 'geo-status'} aria-hidden />
      </SettingsRow>
      {people.length === 0 && <SettingsRow title="В списке пока никого." />}
      {people.map((person) => (
        <SettingsRow key={person} title={chatName(person)} as="label">
          <input
            type="checkbox"
            checked={isGeoAllowed(person)}
            onChange={({ target }) => setGeoDenied(person, !target.checked)}
          />
        </SettingsRow>
      ))}
      <SettingsRow title="Карта" description="Где сейчас свои">
        <Button onClick={openMap}>Открыть карту</Button>
      </SettingsRow>
    </>
  );
}

function openMap(): void {
  useSettings.getState().setOpen(false);
  openPeopleMap();
}
