import { useEffect, useState } from 'react';
import { type Person, useOwnPeople } from '../../cabins/ui/own-people';
import { useSession } from '../../chats/store';
import { type BareJid, bareJid } from '../../common/jid';
import { ToggleSwitch } from '../../kit/SettingsRow';
import { showToast } from '../../kit/toast';
import { useSettings } from '../../platform/settings';
import { PlanetAvatar } from '../../visuals/avatar';
import { findLinkDevice, type LinkDevice, useLinkBook } from '../book';
import { hasSilentDevice } from '../cards';
import { startLinkWith } from '../link';
import { isValidLinkPin } from '../pin';
import { useIsControlled, useLinkSession } from '../state';
import { linkPersonHint, ONLY_COMPUTERS } from './hub-texts';
import { PinField } from './PinField';
import { UncheckedDevice } from './UncheckedDevice';
import './LinkPeople.css';

/** The user's people: to whom a session begins with two presses, and who may come here. */
export function LinkPeople() {
  const [pin, setPin] = useState('');
  const [picked, setPicked] = useState<BareJid | null>(null);
  const devices = useLinkBook((book) => book.devices);
  const open = useSession((session) => session.activeJid);
  const people = useOwnPeople().toSorted((a, b) => Number(b.jid === open) - Number(a.jid === open));
  const hasPin = isValidLinkPin(pin);
  const isUp = useLinkSession((session) => session.phase === 'up');
  // The next session, too, takes two presses.
  useEffect(() => {
    if (isUp) setPicked(null);
  }, [isUp]);

  /** What a press on the person means. Beside a phone there may be a computer that keeps silent. */
  function deviceOf(person: BareJid): LinkDevice | undefined {
    const device = findLinkDevice(devices, person);
    return device?.kind === 'windows' || !hasSilentDevice(person) ? device : undefined;
  }

  function press(person: BareJid): void {
    const device = deviceOf(person);
    setPicked(person);
    if (person !== picked) {
      // It was for the other one.
      if (picked) setPin('');
      return;
    }
    const isOther = device && device.kind !== 'windows';
    const refusal = isOther ? ONLY_COMPUTERS : startLinkWith(person, hasPin ? pin : '');
    if (refusal) showToast(refusal);
    else setPin('');
  }

  return (
    <section className="link-plate link-people" aria-label="Связь с человеком">
      <p className="link-lead">Нажмите ник дважды – начнётся связь и откроется окно Link.</p>
      {people.length > 0 && (
        <PinField
          name="PIN того компьютера"
          example="если доступ без подтверждения"
          pin={pin}
          onPin={setPin}
        />
      )}
      {people.length === 0 && <p>В списке пока никого.</p>}
      <ul aria-label="Свои">
        {people.map((person) => (
          <PersonRow
            key={person.jid}
            person={person}
            isPicked={person.jid === picked}
            hint={linkPersonHint({
              isPicked: person.jid === picked,
              device: deviceOf(person.jid),
              hasPin,
            })}
            onPress={() => press(person.jid)}
          />
        ))}
      </ul>
    </section>
  );
}

interface PersonRowProps {
  person: Person;
  isPicked: boolean;
  hint: string;
  onPress: () => void;
}

function PersonRow({ person, isPicked, hint, onPress }: PersonRowProps) {
  const { jid, name } = person;
  const denied = useSettings((settings) => settings.linkDeny);
  const others = denied.filter((one) => bareJid(one) !== jid);
  const isAllowed = others.length === denied.length;
  const isControlled = useIsControlled();

  function allow(isOn: boolean): void {
    useSettings.getState().patch({ linkDeny: isOn ? others : [...others, jid] });
  }

  return (
    <li className={isAllowed ? undefined : 'refused'}>
      <button
        type="button"
        className="link-person"
        aria-pressed={isPicked}
        aria-label={isPicked ? `${name}. Ещё раз – открыть окно` : name}
        onClick={onPress}
      >
        <PlanetAvatar name={name} jid={jid} size={38} />
        <span>
          <b>{name}</b>
          <small>{hint}</small>
        </span>
      </button>
      <div className="link-allow">
        <ToggleSwitch
          title={`Пускать ${name}`}
          checked={isAllowed}
          disabled={isControlled}
          onChange={allow}
        />
        <span aria-hidden>пускать</span>
      </div>
      {isPicked && <UncheckedDevice person={person} />}
    </li>
  );
}
