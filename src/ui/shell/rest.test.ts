import { expect, it } from 'vitest';
import { restWithUser } from './rest';

it('stops what moves endlessly while nobody is there, and nothing else', () => {
  const stop = restWithUser();
  const box = document.body.appendChild(document.createElement('div'));
  const move = (iterations: number) =>
    box.animate({ opacity: [0, 1] }, { duration: 1e6, iterations });
  const [endless, once, gone] = [
    move(Number.POSITIVE_INFINITY),
    move(1),
    move(Number.POSITIVE_INFINITY),
  ];
  const states = () => [endless, once, gone].map(({ playState }) => playState);
  window.dispatchEvent(new Event('blur'));
  expect(states()).toEqual(['paused', 'running', 'paused']);
  gone.cancel();
  window.dispatchEvent(new Event('pointermove'));
  expect(states()).toEqual(['running', 'running', 'idle']);
  stop();
  box.remove();
});
