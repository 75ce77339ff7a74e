import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { figure, timed } from '../../../bench/figure';
import { PlanetAvatar } from './PlanetAvatar';

const people = Array.from({ length: 200 }, (_, index) => `person${index}@household.test`);

figure('avatars.200', {
  rounds: 15,
  value: () => drawList(people.map((jid) => <PlanetAvatar key={jid} jid={jid} size={40} />)),
  baseline: () =>
    drawList(
      people.map((jid) => (
        <div key={jid} className="avatar tone-1" style={{ width: 40, height: 40 }}>
          P
        </div>
      )),
    ),
});

/** From the first call to the painted frame. */
async function drawList(list: ReactNode): Promise<number> {
  const box = document.body.appendChild(document.createElement('div'));
  box.style.cssText = 'display: flex; flex-wrap: wrap;';
  const root = createRoot(box);
  await nextFrame();
  const elapsedMs = await timed(async () => {
    flushSync(() => root.render(list));
    await nextFrame();
  });
  root.unmount();
  box.remove();
  return elapsedMs;
}

/** Resolves after the next frame has been laid out and painted. */
function nextFrame(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}
