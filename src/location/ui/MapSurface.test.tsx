import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { MapSpot, MapSurface } from './MapSurface';
import { useMapView } from './map-view';

const HOME = { lat: 55.75, lon: 37.62 };

function Household({ onPress }: { onPress: () => void }) {
  const { surface, view } = useMapView([HOME], undefined);
  return (
    <div style={{ display: 'grid', width: 400, height: 300 }}>
      <MapSurface label="Карта" {...surface} lines={[]}>
        <MapSpot place={HOME} view={view}>
          <button type="button" onClick={onPress}>
            Папа
          </button>
        </MapSpot>
      </MapSurface>
    </div>
  );
}

it('moves the map by a person without pressing them', async () => {
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const onPress = vi.fn();
  root.render(<Household onPress={onPress} />);
  const person = page.getByRole('button', { name: 'Папа' });
  await expect.element(person).toBeVisible();
  const left = () => person.element().getBoundingClientRect().left;
  const before = left();
  const map = page.getByRole('group', { name: 'Карта' });
  await userEvent.dragAndDrop(person, map, { targetPosition: { x: 300, y: 150 } });
  await vi.waitFor(() => expect(left()).toBeGreaterThan(before + 50));
  expect(onPress).not.toHaveBeenCalled();
  await person.click();
  expect(onPress).toHaveBeenCalledOnce();
  root.unmount();
});
