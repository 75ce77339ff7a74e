/*
 * Lays out the rooms: the rail beside a main column with notices, the open cabin or a hint to
 * choose one, and a note about storage. Without an active runtime all of this gives way to a
 * single message. Which cabin is open comes from channelId in the shared state, and null means
 * none.
 */
import { useEffect } from 'react';
import { Button } from '../../kit/Button';
import { clearNotice } from '../store';
import { OpenChannel } from './OpenChannel';
import { Rail } from './Rail';
import { clearReport } from './report';
import { useRooms } from './use-rooms';
import './HouseholdRoomsScreen.css';

/** The rooms of one household, and the one that the user is in. */
export function HouseholdRoomsScreen() {
  const { active, channelId } = useRooms('active', 'channelId');
  // The arrow returns clearReport without calling it, so React runs it as cleanup: nothing happens
  // on mount, and the last report is cleared when the screen goes away.
  useEffect(() => clearReport, []);
  // The early return stands after the hooks, which must run in the same order at every render.
  if (!active) {
    return (
      <div className="rooms-empty" role="status">
        <h2>Dezad не запущен</h2>
        <p>
          Runtime Kinvora не активирован ядром. Если на экране выше есть сообщение об ошибке –
          повторите загрузку сервиса.
        </p>
      </div>
    );
  }
  return (
    <div className="rooms">
      <div className={channelId === null ? 'rooms-columns' : 'rooms-columns inside'}>
        <Rail />
        <div className="rooms-main">
          <Notices />
          {channelId === null ? (
            <div className="rooms-empty">
              <h2>Выберите каюту</h2>
              <p>
                В голосовых – рация и экран. В «Смотрим вместе» – общая очередь: один орванта ведёт
                плеер, у всех звучит одна и та же секунда.
              </p>
            </div>
          ) : (
            // What was typed for one cabin isn't meant for the next.
            <OpenChannel key={channelId} channelId={channelId} />
          )}
          <Persistence />
        </div>
      </div>
    </div>
  );
}

/**
 * The three messages are independent and may stand together. Only the last has a button to hide
 * it; the other two last as long as the state behind them.
 */
function Notices() {
  const { transport, djLost, notice } = useRooms('transport', 'djLost', 'notice');
  return (
    <>
      {!transport && (
        <p className="rooms-notice">
          <b>Связи между окнами нет.</b> Эта среда не поддерживает BroadcastChannel – каюты работают
          только в одном окне.
        </p>
      )}
      {djLost && (
        <p className="rooms-notice" role="alert">
          <b>Связь с орвантой оборвалась.</b> Окно, которое вело плеер, не отвечает больше 10
          секунд. Знак можно взять себе.
        </p>
      )}
      {notice && (
        <div className="rooms-notice" role="status">
          <span>{notice}</span>
          <Button onClick={clearNotice}>Скрыть</Button>
        </div>
      )}
    </>
  );
}

/**
 * Appears while persisted is false, whether or not a cabin is open.
 */
function Persistence() {
  const { persisted } = useRooms('persisted');
  if (persisted) return null;
  return (
    <p className="rooms-note">
      Хранилище модуля недоступно: свои каюты, пароли и имя живут до перезапуска.
    </p>
  );
}
