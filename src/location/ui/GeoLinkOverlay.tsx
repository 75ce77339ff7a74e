import { useState } from 'react';
import { chatName } from '../../chats/chat-name';
import { serverNow } from '../../chats/server-clock';
import { useSession } from '../../chats/store';
import { Button } from '../../kit/Button';
import { CloseButton, IconButton } from '../../kit/IconButton';
import { ModalCard } from '../../kit/ModalCard';
import { showPrompt } from '../../kit/prompt';
import { showError, showToast } from '../../kit/toast';
import { setGeoIcon, setGeoNick, useGeoChoice } from '../choice';
import { GEO_ICONS } from '../icons';
import { distanceMeters, type Place } from '../mercator';
import { isPinLive } from '../people';
import {
  acceptGeoAsk,
  dismissGeoAsk,
  hideGeo,
  setGeoMeet,
  setGeoSessionSharing,
  setGeoStatus,
} from '../session';
import { type GeoAsk, type GeoPin, type GeoSession, useGeoLink } from '../state';
import { formatAgo, formatDistance, formatMaxSpeed, formatSpeed, formatWay } from '../texts';
import { standBeside } from '../view';
import { MapControls, TilesChoice } from './MapControls';
import { GeoIconMark, MapPeople, nameOnMap } from './MapPerson';
import { MapSpot, MapSurface } from './MapSurface';
import { useMapView } from './map-view';
import { useSeconds } from './useSeconds';
import './GeoLinkOverlay.css';

const STATUS_TEXTS = { here: 'на месте', wait: 'подожди', '': '' };

/** "Связь GPS": two people, or a group, see each other on their way. */
export function GeoLinkOverlay() {
  const { session, ask } = useGeoLink();
  if (ask) return <AskCard ask={ask} />;
  return session?.isOpen ? <LinkCard key={session.peer} session={session} /> : null;
}

function AskCard({ ask: { peer, from } }: { ask: GeoAsk }) {
  const name = chatName(from);
  return (
    <ModalCard label="Связь GPS" ignoresPressBeside onClose={dismissGeoAsk}>
      <h2>{name} предлагает связь GPS</h2>
      <p>
        Видеть друг друга на карте?
        {peer !== from && ` Карту увидят все в «${chatName(peer)}».`} Своё место вы покажете
        отдельной кнопкой.
      </p>
      <div className="modal-actions">
        <Button onClick={dismissGeoAsk}>Нет</Button>
        <Button kind="primary" onClick={acceptGeoAsk}>
          Да
        </Button>
      </div>
    </ModalCard>
  );
}

function LinkCard({ session }: { session: GeoSession }) {
  const { peer, isSharing, status, meet } = session;
  const account = useSession(({ jid }) => jid);
  const now = useSeconds(serverNow);
  const pins = [...session.pins.values()];
  const own = pins.find(({ person }) => person === account);
  // A phone that has died never said that it ends.
  const live = pins.filter((pin) => isPinLive(pin, now));
  const map = useMapView(live, own);
  const [panel, setPanel] = useState<'icons' | 'speeds' | null>(null);
  const [isPicking, setPicking] = useState(false);
  const [hasCompass, setCompass] = useState(false);
  const others = live.filter((pin) => pin !== own);
  const ownLive = live.find((pin) => pin === own);
  const [nearest] = others;
  const toggle = (wanted: typeof panel) => setPanel(panel === wanted ? null : wanted);

  return (
    <ModalCard label="Связь GPS" className="geo-link" onClose={hideGeo}>
      <header>
        <h2>{chatName(peer)}</h2>
        <p>
          Защищённая связь GPS
          {own?.altitude !== undefined && ` · ${Math.round(own.altitude)} м`}
        </p>
        <CloseButton title="Закрыть карту – связь останется" onClick={hideGeo} />
      </header>
      <div className={isPicking ? 'geo-map picking' : 'geo-map'}>
        <MapSurface
          label="Карта"
          {...map.surface}
          turn={hasCompass ? -(own?.heading ?? 0) : 0}
          onTap={isPicking ? putMeeting : undefined}
          lines={[
            ...pins.map(({ person, trail }) => ({
              ...{ key: `trail ${person}`, places: trail, kind: 'trail' as const },
            })),
            ...(ownLive ? [...others, ...(meet ? [meet] : [])] : []).map((place, index) => ({
              ...{ key: `way ${index}`, places: [ownLive as Place, place], kind: 'way' as const },
            })),
          ]}
        >
          {meet && (
            <MapSpot
              place={meet}
              view={map.view}
              // Beside whoever stands there.
              shift={standBeside<Place>([...pins, meet], map.view).at(-1)?.shift}
            >
              <span className="geo-meet">
                <i aria-hidden>📍</i>
                {meet.by === account ? 'сюда' : `сюда · ${nameOnMap(meet.by)}`}
              </span>
            </MapSpot>
          )}
          <MapPeople
            pins={pins.map((pin) => (live.includes(pin) ? pin : { ...pin, isSharing: false }))}
            view={map.view}
            noteOf={(pin) => noteOf(pin, now)}
            onPress={isPicking ? putMeeting : map.centreOn}
          />
        </MapSurface>
        <MapControls {...map.controls}>
          <IconButton
            title="Компас"
            aria-pressed={hasCompass}
            onClick={() => setCompass(!hasCompass)}
          >
            🧭
          </IconButton>
        </MapControls>
        {isPicking && <p className="geo-hint">Нажмите на карту – там и встретитесь</p>}
        <TilesChoice
          title="Подложка карты"
          text="OpenStreetMap получает область просмотра. Метки людей передаются участникам через шифрование."
        />
      </div>
      <div className="geo-side">
        {ownLive && nearest && (
          <p className="geo-distance">{formatWay(distanceMeters(ownLive, nearest))}</p>
        )}
        {pins.length === 0 && (
          <p className="geo-empty">Пока никто не показал своё место. Начните вы.</p>
        )}
        <ul aria-label="Кто на карте">
          {pins.map((pin) => (
            <li key={pin.person}>
              <button type="button" className="geo-row" onClick={() => map.centreOn(pin)}>
                <GeoIconMark id={pin.icon} />
                <b>{nameOnMap(pin.person, pin.nick)}</b>
                <small>
                  {panel === 'speeds'
                    ? formatMaxSpeed(pin.maxSpeed)
                    : pin.isSharing
                      ? formatAgo(now - pin.ts)
                      : 'выкл'}
                </small>
              </button>
            </li>
          ))}
        </ul>
        {panel === 'icons' && <IconGrid onChosen={() => setPanel(null)} />}
        <div className="geo-tools" role="toolbar" aria-label="Что видят другие">
          <Button aria-pressed={panel === 'icons'} onClick={() => toggle('icons')}>
            Иконка
          </Button>
          <Button onClick={askNick}>Ник</Button>
          <Button
            aria-pressed={status === 'here'}
            onClick={() => setGeoStatus(status === 'here' ? '' : 'here')}
          >
            Я на месте
          </Button>
          <Button
            aria-pressed={status === 'wait'}
            onClick={() => setGeoStatus(status === 'wait' ? '' : 'wait')}
          >
            Подожди
          </Button>
          <Button aria-pressed={isPicking} onClick={() => setPicking(!isPicking)}>
            Точка встречи
          </Button>
          {meet && <Button onClick={() => setGeoMeet(null)}>Убрать точку</Button>}
          {pins.length > 0 && (
            <Button
              title="Макс. скорость за 3 часа"
              aria-pressed={panel === 'speeds'}
              onClick={() => toggle('speeds')}
            >
              спорт?
            </Button>
          )}
        </div>
        <SharingButton isSharing={isSharing} />
      </div>
    </ModalCard>
  );

  function putMeeting(place: Place): void {
    setGeoMeet(place);
    setPicking(false);
    showToast('Точка встречи поставлена');
  }
}

function SharingButton({ isSharing }: { isSharing: boolean }) {
  const [isWaiting, setWaiting] = useState(false);
  async function press(): Promise<void> {
    setWaiting(!isSharing);
    await setGeoSessionSharing(!isSharing).catch(showError);
    setWaiting(false);
  }
  return (
    <Button
      className="geo-switch"
      kind={isSharing ? 'plain' : 'primary'}
      disabled={isWaiting && !isSharing}
      onClick={() => void press()}
    >
      {isSharing ? 'Выключить мой GPS' : isWaiting ? 'Ждём сигнал GPS…' : 'Включить мой GPS'}
    </Button>
  );
}

function IconGrid({ onChosen }: { onChosen: () => void }) {
  const chosen = useGeoChoice(({ icon }) => icon);
  return (
    <div className="geo-icons" role="listbox" aria-label="Моя иконка">
      {GEO_ICONS.map(({ id, label, isOurs }) => (
        <button
          key={id}
          type="button"
          role="option"
          aria-selected={id === chosen}
          title={label}
          className={isOurs ? 'ours' : undefined}
          onClick={() => {
            setGeoIcon(id);
            onChosen();
          }}
        >
          <GeoIconMark id={id} />
        </button>
      ))}
    </div>
  );
}

function askNick(): void {
  showPrompt({
    title: 'Ник на карте',
    initial: useGeoChoice.getState().nick,
    placeholder: 'как тебя подписать',
    onSubmit: setGeoNick,
  });
}

function noteOf(pin: GeoPin, now: number): string {
  const { ts, speed, accuracy, battery, status } = pin;
  const parts = [
    formatAgo(now - ts),
    formatSpeed(speed),
    accuracy !== undefined && `±${formatDistance(accuracy)}`,
    battery !== undefined && `${battery}%`,
    STATUS_TEXTS[status],
  ];
  return parts.filter(Boolean).join(' · ');
}
