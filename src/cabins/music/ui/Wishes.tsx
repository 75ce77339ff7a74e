import { CloseButton } from '../../../kit/IconButton';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import { safeMusicUrl } from '../links';
import type { MusicWish } from '../state';
import { useMusic } from '../store';
import { useBringerNames } from './people-names';

const NONE: readonly MusicWish[] = [];

/** Songs that people would like to hear. */
export function Wishes() {
  const wishes = useMusic(({ state }) => state?.wishes ?? NONE);
  const isLeader = useMusic((music) => music.isLeader);
  const names = useBringerNames(wishes);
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
                <small>{[hostOf(url), names[index] ?? 'вы'].filter(Boolean).join(' · ')}</small>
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

/** What stands above it can read like any other address. */
function hostOf(url: string): string {
  const link = safeMusicUrl(url);
  return link && new URL(link).host;
}
