/*
 * Mounts the two stages in a document and checks what shows from outside: the canvas picture,
 * whether a frame is still asked for, and the labels of the companions. Each test renders into a
 * fresh root, and since React renders later than the call, the checks wait for the result to
 * appear.
 */
import type { ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { watchLeftovers } from '../../../visuals/leftovers.fixture';
import { CallStage } from './CallStage';
import { CompanionStage } from './CompanionStage';
import type { CallScene } from './scenes';

const silence = () => 0;

let root: Root;
let leftovers: ReturnType<typeof watchLeftovers>;

beforeEach(() => {
  leftovers = watchLeftovers();
  const box = document.body.appendChild(document.createElement('div'));
  box.style.cssText = 'width: 300px; height: 300px';
  root = createRoot(box);
});

afterEach(() => {
  root.unmount();
  leftovers.end();
  // It sits on the page's root element, outside the box, so the next test would otherwise start
  // without motion.
  delete document.documentElement.dataset.motion;
  document.body.replaceChildren();
});

const show = (scene: CallScene) =>
  root.render(<CallStage scene={scene} readLevel={silence} readMyLevel={silence} />);
const picture = () => document.querySelector('canvas')?.toDataURL();
const isMoving = () => leftovers.list().includes('frame callback');

it('glides into the next scene, but changes at once and rests where nothing may move', async () => {
  show('tether');
  await vi.waitFor(() => expect(isMoving()).toBe(true));
  document.documentElement.dataset.motion = 'off';
  await vi.waitFor(() => expect(isMoving()).toBe(false));
  // Taken only once no frame is pending, so that a later difference comes from the new scene and
  // not from movement.
  const before = picture();
  show('winding');
  await vi.waitFor(() => expect(picture()).not.toBe(before));
  const after = picture();
  // A glide would go on changing the picture during these 100 ms.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(picture()).toBe(after);
});

it('shows ten of eleven people, and lights those who are heard', async () => {
  const people = Array.from({ length: 11 }, (_, index) => ({ id: `${index}`, name: `№ ${index}` }));
  // The two levels hold the threshold between them: 0.035 is still silence, 0.036 is speech. The
  // other people have no level at all and must stay unlit.
  const levels = { 0: 0.035, 1: 0.036 };
  const stage: ReactNode = <CompanionStage people={people} readLevels={() => levels} />;
  root.render(stage);
  const labels = () =>
    [...document.querySelectorAll('.companion')].map((person) => person.ariaLabel);
  await vi.waitFor(() => expect(labels()).toHaveLength(10));
  await vi.waitFor(() => expect(labels().slice(0, 3)).toEqual(['№ 0', '№ 1, говорит', '№ 2']));
  expect(document.querySelector('.companion-centre')?.textContent).toContain('10 / 10');
});
