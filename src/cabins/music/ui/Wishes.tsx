import { CloseButton } from '../../../kit/IconButton';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { safeMusicUrl } from '../links';
import type { MusicWish } from '../state';
import { useMusic } from '../store';
import { usePeopleNames } from './people-names';

const NONE: readonly MusicWish[] = [];

/** Songs that people would like to hear. */
export function Wishes() {
  const wishes = useMusic(({ state }) => state?.wishes ?? NONE);
  const isLeader = useMusic((music) => music.isLeader);
  const names = usePeopleNames(wishes.map(({ by }) => by));
  return (
    <details className="tunora-list" open={wishes.length > 0}>
      <summary>Желания · {wishes.length}</summary>
      {wishes.length === 0 && <p>Желаний пока нет</p>}
      <ul>
        {wishes.map(({ id, url, title }, index) => (
          <li key={id}>
            <a href={safeMusicUrl(url) || undefined} target="_blank" rel="noopener noreferrer">
              <span className="song-place">
                <Icon name="link" size={16} />
              </span>
              <span>
                <b>{title || url}</b>
                <small>{names[index] ?? 'вы'}</small>
              </span>
            </a>
            {isLeader && (
              <CloseButton
                title="Убрать"
                onClick={() => void attempt(() => musicRoomManager.music?.removeWish(id))}
              />
            )}
          </li>
        ))}
      </ul>
    </details>
  );
}
