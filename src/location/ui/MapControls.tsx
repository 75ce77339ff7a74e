import type { ReactNode } from 'react';
import { Button } from '../../kit/Button';
import { IconButton } from '../../kit/IconButton';
import { openOutside } from '../../kit/open-outside';
import { useSettings } from '../../platform/settings';
import { type MapView, zoomed } from '../view';
import { HAS_TILES } from './tiles';
import './MapControls.css';

const CREDIT_URL = 'https://www.openstreetmap.org/copyright';

interface MapControlsProps {
  view: MapView;
  onView: (view: MapView) => void;
  onMe: () => void;
  onAll: () => void;
  children?: ReactNode;
}

export function MapControls({ view, onView, onMe, onAll, children }: MapControlsProps) {
  return (
    <div className="map-controls" role="toolbar" aria-label="Карта">
      <IconButton icon="plus" title="Приблизить" onClick={() => onView(zoomed(view, 1))} />
      <IconButton title="Отдалить" onClick={() => onView(zoomed(view, -1))}>
        −
      </IconButton>
      <IconButton icon="pin" title="Ко мне" onClick={onMe} />
      <IconButton icon="members" title="Ко всем" onClick={onAll} />
      {children}
    </div>
  );
}

/** Asks before a map service hears which part of the world is looked at. */
export function TilesChoice({ title, text }: { title: string; text: string }) {
  const isShown = useSettings((settings) => settings.geoMapTiles);
  const { patch } = useSettings.getState();
  if (!HAS_TILES) return null;
  if (isShown) {
    return (
      <p className="map-credit">
        <button type="button" onClick={() => openOutside(CREDIT_URL)}>
          © OpenStreetMap
        </button>
        <button type="button" onClick={() => patch({ geoMapTiles: false })}>
          Скрыть подложку
        </button>
      </p>
    );
  }
  return (
    <div className="map-choice">
      <p>
        <b>{title}</b>
        {text}
      </p>
      <Button onClick={() => patch({ geoMapTiles: true })}>Показать подложку</Button>
    </div>
  );
}
