import { useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { Button } from '../../kit/Button';
import { CloseButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { setGeoSharing, useGeoChoice } from '../choice';
import { isFriend } from '../friends';
import { distanceMeters } from '../mercator';
import { isPinLive } from '../people';
import { type Sighting, useGeoShare, usePeopleMap, usePeoplePins } from '../state';
import { formatAgo, formatDistance, formatWay } from '../texts';
import { MapControls, TilesChoice } from './MapControls';
import { GeoIconMark, MapPeople, nameOnMap } from './MapPerson';
import { MapSurface } from './MapSurface';
import { useMapView } from './map-view';
import { useSeconds } from './useSeconds';
import './GeoLinkOverlay.css';
import './PeopleMap.css';

const WORTH_SAYING_M = 100;

/** Over the whole window, while it is wanted. */
export function PeopleMapOverlay() {
  const isOpen = usePeopleMap((map) => map.isOpen);
  const account = useSession(({ jid }) => jid);
  const friends = useFriends();
  if (!isOpen) return null;
  return (
    <ModalCard label="Карта" className="people-map" onClose={closePeopleMap}>
      <header>
        <h2>Свои на карте</h2>
        <StatusLine />
        <CloseButton onClick={closePeopleMap} />
      </header>
      <PeopleMap people={account ? [account, ...friends] : friends} />
    </ModalCard>
  );
}

export function openPeopleMap(): void {
  usePeopleMap.setState({ isOpen: true });
}

function closePeopleMap(): void {
  usePeopleMap.setState({ isOpen: false });
}

/** Where these people are, and the way to one of them. */
export function PeopleMap({ people }: { people: readonly BareJid[] }) {
  const account = useSession(({ jid }) => jid);
  const pins = usePeoplePins((state) => state.pins);
  const isSharing = useGeoChoice((choice) => choice.isSharing);
  const now = useSeconds(serverNow);
  const [chosen, setChosen] = useState<BareJid | null>(null);
  const isLive = (pin: Sighting | undefined): pin is Sighting =>
    pin !== undefined && isPinLive(pin, Math.max(now, pin.ts));
  const shown = people.flatMap((person) => {
    const pin = pins.get(person);
    return isLive(pin) ? pin : [];
  });
  const own = shown.find(({ person }) => person === account);
  const target = shown.find((pin) => pin.person === chosen && pin !== own);
  const map = useMapView(shown, own);

  function choose(pin: Sighting): void {
    if (!own || pin === own) {
      map.centreOn(pin);
      return;
    }
    setChosen(pin.person);
    map.show([own, pin]);
  }

  return (
    <>
      <div className="geo-map">
        <MapSurface
          label="Карта"
          {...map.surface}
          lines={own && target ? [{ key: 'way', places: [own, target], kind: 'way' }] : []}
        >
          <MapPeople pins={shown} view={map.view} chosen={target} onPress={choose} />
        </MapSurface>
        <MapControls {...map.controls} />
        <TilesChoice
          title="Карта с приватными метками"
          text="Подложка OpenStreetMap получает область просмотра. Координаты людей передаются участникам через шифрование."
        />
      </div>
      <div className="geo-side">
        {!isSharing && <Invitation />}
        {isSharing && shown.length === 0 && (
          <p className="geo-empty">Точек нет. Двигайте карту. Своя появится, когда GPS ответит.</p>
        )}
        <ul aria-label="Кто на карте">
          {people.map((person) => {
            const pin = pins.get(person);
            const isOn = isLive(pin);
            return (
              <li key={person}>
                <button
                  type="button"
                  className={pin && pin === target ? 'geo-row chosen' : 'geo-row'}
                  disabled={!isOn}
                  onClick={() => isOn && choose(pin)}
                >
                  {isOn ? <GeoIconMark id={pin.icon} /> : <span className="geo-nobody">·</span>}
                  <b>{nameOnMap(person, isOn ? pin.nick : '')}</b>
                  <small>{isOn ? howExact(pin, now) : 'Место скрыто'}</small>
                </button>
              </li>
            );
          })}
        </ul>
        <p className="geo-distance">
          {own && target
            ? `До ${nameOnMap(target.person)} по прямой: ${formatWay(distanceMeters(own, target))}`
            : 'Нажмите человека с включённым GPS, чтобы проложить путь по прямой.'}
        </p>
        {isSharing && (
          <Button onClick={() => setGeoSharing(false)}>Больше не показывать моё место</Button>
        )}
      </div>
    </>
  );
}

/** How old a place is; a computer without a receiver only guesses it. */
function howExact({ ts, accuracy = 0 }: Sighting, now: number): string {
  const doubt = accuracy > WORTH_SAYING_M ? ` · ±${formatDistance(accuracy)}` : '';
  return formatAgo(now - ts) + doubt;
}

function Invitation() {
  return (
    <div className="geo-invitation">
      <p>
        С этого устройства ваше место никому не видно. Если включить, точку увидят свои контакты и
        каюта, где вы сидите; снять галочку у кого-то можно в настройках.
      </p>
      <Button kind="primary" onClick={() => setGeoSharing(true)}>
        Показывать моё место своим
      </Button>
    </div>
  );
}

function StatusLine() {
  const { hasFix } = useGeoShare();
  return <p className={hasFix ? 'geo-status live' : 'geo-status'}>{useGeoStatus()}</p>;
}

/** How the sharing of the own place goes, in words. */
export function useGeoStatus(): string {
  const isOn = useGeoChoice(({ isSharing }) => isSharing);
  const { hasFix, error } = useGeoShare();
  if (!isOn) return 'GPS выключен';
  return error ?? (hasFix ? 'GPS включён' : 'ждём сигнал GPS');
}

/** Everybody who could see the user's place, and share their own. */
export function useFriends(): readonly BareJid[] {
  return useSession(
    useShallow(({ contacts, jid }) =>
      contacts.filter((one) => one.jid !== jid && isFriend(one)).map((one) => one.jid),
    ),
  );
}
