import type { SceneKind } from '../visuals/scenes/draw-scene';
import { useFetchedPart } from './fetched-part';

/** What moves behind a screen's title. The first screen of the application does without. */
export function FetchedScene({ kind }: { kind: SceneKind }) {
  const ServiceScene = useFetchedPart(loadScene);
  return ServiceScene && <ServiceScene kind={kind} />;
}

async function loadScene() {
  return (await import('../visuals/scenes/ServiceScene')).ServiceScene;
}
