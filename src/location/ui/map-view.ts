import { useState } from 'react';
import type { Place } from '../mercator';
import { type MapView, type Size, viewOf } from '../view';

const START: MapView = { centre: { lat: 55.75, lon: 37.62 }, zoom: 12 };

/** Where a map looks: at all people, at the user, or where they have moved it. */
export function useMapView(people: readonly Place[], own: Place | undefined) {
  const [follow, setFollow] = useState<'all' | 'me' | null>('all');
  const [moved, setMoved] = useState<MapView>(START);
  const [size, setSize] = useState<Size>({ width: 420, height: 340 });
  const followed = follow === 'all' ? viewOf(people, size) : follow === 'me' ? around(own) : null;
  const view = followed ?? moved;

  function around(place: Place | undefined): MapView | null {
    return place ? { centre: place, zoom: moved.zoom } : null;
  }
  function onView(next: MapView): void {
    setFollow(null);
    setMoved(next);
  }
  return {
    view,
    surface: { view, onView, size, onSize: setSize },
    controls: {
      view,
      // Who follows themselves zooms and goes on following.
      onView(next: MapView) {
        if (follow === 'me') setMoved(next);
        else onView(next);
      },
      onMe() {
        setMoved({ ...view, zoom: Math.max(view.zoom, 15) });
        setFollow('me');
      },
      onAll: () => setFollow('all'),
    },
    centreOn: (place: Place) => onView({ ...view, centre: place }),
    show: (places: readonly Place[]) => onView(viewOf(places, size) ?? view),
  };
}
