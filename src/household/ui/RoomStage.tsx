/*
 * Lays out a tile for each entry that stageTiles makes from the rooms state and the media state.
 * The stage keeps which tile is large and which one has the pointer, by key, and hands every
 * RoomTile callbacks to change that. Keys outlive a redraw, while the tile objects are built anew.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { ToggleSwitch } from '../../kit/SettingsRow';
import { RoomTile } from './RoomTile';
import { stageTiles } from './stage-tiles';
import { useRooms, useRoomsMedia } from './use-rooms';
import './RoomStage.css';

/** The cameras and screens of the cabin. */
export function RoomStage() {
  const rooms = useRooms('participants', 'cameraOn', 'screenOn', 'people');
  const media = useRoomsMedia('connected', 'feeds');
  const [isVideoOnly, setVideoOnly] = useState(false);
  /** The tile that is shown large. */
  const [focusKey, setFocusKey] = useState<string | null>(null);
  /** The tile where a press points at something. */
  const [pointerKey, setPointerKey] = useState<string | null>(null);
  const tiles = stageTiles(rooms, media).filter(({ kind }) => !isVideoOnly || kind !== 'avatar');
  if (tiles.length === 0) return null;
  // When the focused tile is gone, find gives undefined and the plain grid returns, though
  // focusKey still holds the old key.
  const focus = tiles.find(({ key }) => key === focusKey);
  // The large tile moves to the front and the rest keep their order: a, b, c with b in focus
  // become b, a, c.
  const ordered = focus ? [focus, ...tiles.filter((tile) => tile !== focus)] : tiles;
  return (
    <section className={focus ? 'rooms-stage focused' : 'rooms-stage'} aria-label="Камеры и экраны">
      <header>
        <span>Только с видео</span>
        <ToggleSwitch title="Только с видео" checked={isVideoOnly} onChange={setVideoOnly} />
        {focus && <Button onClick={() => setFocusKey(null)}>Вся сетка</Button>}
      </header>
      <ul>
        {ordered.map((tile) => (
          <RoomTile
            key={tile.key}
            tile={tile}
            isFocus={tile === focus}
            hasSoundControl={!focus || tile === focus}
            isPointing={tile.key === pointerKey}
            onFocus={(isOn) => setFocusKey(isOn ? tile.key : null)}
            onPointer={(isOn) => setPointerKey(isOn ? tile.key : null)}
          />
        ))}
      </ul>
    </section>
  );
}
