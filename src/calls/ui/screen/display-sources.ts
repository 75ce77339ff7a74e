import type { DisplaySource } from '../../../common/bridge';
import { createPlatform } from '../../../platform/services';

/** null where the system asks in a window of its own. */
export async function loadDisplaySources(): Promise<DisplaySource[] | null> {
  const sources = await createPlatform().media.displaySources();
  return sources.ok ? sources.value : null;
}
