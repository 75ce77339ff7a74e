/*
 * Draws the queue as a list in which a press on a row plays it and the leader also gets a menu to
 * move or remove it. The list reads queue, place and names once and gives each row its own share
 * as props. Rows and their marks read roles and pause from the store themselves. Commands go to
 * the room's music object inside attempt, and the list changes when the store does.
 */
import { memo } from 'react';
import { ContextMenu, type MenuItem } from '../../../kit/ContextMenu';
import { formatClock } from '../../../kit/format-clock';
import { IconButton } from '../../../kit/IconButton';
import { useMenuButton } from '../../../kit/menu-button';
import { Icon } from '../../../visuals/icons';
import { musicRoomManager } from '../../session/manager';
import { attempt } from '../../ui/attempt';
import type { MusicTrack } from '../state';
import { useMusic } from '../store';
import { useBringerNames } from './people-names';
import { UNNAMED, usePlace } from './present-song';
import './SongQueue.css';

/**
 * One shared empty array. A fresh one on each read would be a new reference, which the store hook
 * would take for a change.
 */
const NONE: readonly MusicTrack[] = [];

export function SongQueue() {
  const queue = useMusic(({ state }) => state?.queue ?? NONE);
  const isLeader = useMusic((music) => music.isLeader);
  const place = usePlace();
  // Names come in the order of the queue, so names[index] belongs to the track at that index.
  const names = useBringerNames(queue);
  return (
    <details className="tunora-list" open>
      <summary>Очередь · {queue.length}</summary>
      {queue.length === 0 && (
        <p>{isLeader ? 'Нажмите «+ трек» и выберите файлы mp3' : 'Очередь пуста'}</p>
      )}
      <ol>
        {queue.map((track, index) => (
          <QueueRow
            key={track.id}
            track={track}
            index={index}
            isPresent={index === place}
            isLast={index === queue.length - 1}
            by={names[index] ?? 'вы'}
          />
        ))}
      </ol>
    </details>
  );
}

interface QueueRowProps {
  track: MusicTrack;
  /**
   * Counted from zero, as play() is given it; the row shows it plus one.
   */
  index: number;
  isPresent: boolean;
  isLast: boolean;
  /**
   * Already the text to show, looked up by the parent for the whole queue.
   */
  by: string;
}

/**
 * With memo a row is redrawn only when a prop or one of its own store values changes. As long as
 * the track objects stay the same, a step to the next song touches two rows: the one that loses
 * the mark and the one that gains it.
 */
const QueueRow = memo(function QueueRow({ track, index, isPresent, isLast, by }: QueueRowProps) {
  const isLeader = useMusic((music) => music.isLeader);
  const isLed = useMusic((music) => music.isLed);
  const { artist, durationMs, link } = track;
  // A linked track names the service where others show their length. The clock takes seconds, so
  // 200000 ms goes in as 200.
  const length = link ? 'Яндекс Музыка' : formatClock(durationMs / 1000);
  // False becomes undefined so that React leaves the attribute out instead of writing "false".
  return (
    <li aria-current={isPresent || undefined}>
      <button
        type="button"
        disabled={!isLed}
        onClick={() => void attempt(() => musicRoomManager.music?.play(index))}
      >
        <span className="song-place">{isPresent ? <PresentMark /> : index + 1}</span>
        <span>
          <b>{track.title || UNNAMED}</b>
          <small>{[artist, length, by].filter(Boolean).join(' · ')}</small>
        </span>
      </button>
      {isLeader && <TrackMenu track={track} isFirst={index === 0} isLast={isLast} />}
    </li>
  );
});

/**
 * Reads the pause by itself, so pausing redraws this mark and leaves the rows alone.
 */
function PresentMark() {
  const isPaused = useMusic(({ state }) => state?.paused === true);
  if (isPaused) return <Icon name="pause" size={16} title="Пауза" />;
  return (
    <span className="song-bars" role="img" aria-label="Играет">
      <i />
      <i />
      <i />
    </span>
  );
}

interface TrackMenuProps {
  track: MusicTrack;
  isFirst: boolean;
  isLast: boolean;
}

function TrackMenu({ track: { id, title }, isFirst, isLast }: TrackMenuProps) {
  // Puts the menu at the lower left corner of the area the hook reports.
  const { menu, closeMenu, buttonEvents } = useMenuButton(({ left, bottom }) => ({
    x: left,
    y: bottom,
  }));
  // Returns a handler, so move(-1) in the list below sends nothing until it is clicked. The track
  // is named by its id because its index may have shifted while the menu was open.
  const move = (delta: number) => () =>
    void attempt(() => musicRoomManager.music?.moveTrack(id, delta));
  // The first row cannot go up and the last cannot go down; in a queue of one both moves are
  // disabled.
  const items: MenuItem[] = [
    { id: 'up', icon: 'arrow-up', label: 'Выше', disabled: isFirst, onClick: move(-1) },
    { id: 'down', icon: 'arrow-down', label: 'Ниже', disabled: isLast, onClick: move(1) },
    {
      ...{ id: 'remove', icon: 'trash', label: 'Убрать', danger: true },
      onClick: () => void attempt(() => musicRoomManager.music?.removeTrack(id)),
    },
  ];
  return (
    <>
      <IconButton
        icon="more"
        size="small"
        title="Переставить или убрать"
        aria-label={`${title || UNNAMED}: переставить или убрать`}
        aria-haspopup="menu"
        {...buttonEvents}
      />
      {menu && <ContextMenu {...menu} items={items} onClose={closeMenu} />}
    </>
  );
}
