import { MAP_TILES_URL } from '../../platform/build';
import { useSettings } from '../../platform/settings';

/** Whether this build knows a map service at all. */
export const HAS_TILES = MAP_TILES_URL !== '';

/** Where the pictures come from; empty until the user has agreed, and then nothing is asked for. */
export function useTiles(): string {
  return useSettings(({ geoMapTiles }) => (geoMapTiles ? MAP_TILES_URL : ''));
}
