import { expect, it, vi } from 'vitest';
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

it('lets what lies under a dialog rest until it closes, whoever uses the window', async () => {
  const stop = restWithUser();
  const move = (className: string) => {
    const box = document.body.appendChild(document.createElement('div'));
    box.className = className;
    return box.animate({ opacity: [0, 1] }, { duration: 1e6, iterations: Infinity });
  };
  const moves = [move('app-shell'), move('toast')];
  const states = () => moves.map(({ playState }) => playState);
  const dialog = document.body.appendChild(document.createElement('div'));
  dialog.className = 'modal';
  await vi.waitFor(() => expect(states()).toEqual(['paused', 'running']));
  window.dispatchEvent(new Event('blur'));
  window.dispatchEvent(new Event('pointermove'));
  expect(states()).toEqual(['paused', 'running']);
  dialog.remove();
  await vi.waitFor(() => expect(states()).toEqual(['running', 'running']));
  stop();
  document.body.replaceChildren();
});

it('pauses the films of stickers, and none that somebody has stopped or listens to', async () => {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d');
  const film = (isMuted: boolean) => {
    const video = document.body.appendChild(document.createElement('video'));
    Object.assign(video, { srcObject: canvas.captureStream(), loop: true, muted: isMuted });
    return video;
  };
  const films = [film(true), film(false), film(true)];
  const playing = films.slice(0, 2).map((video) => video.play());
  // Without a picture nothing plays.
  context?.fillRect(0, 0, 1, 1);
  await Promise.all(playing);
  const stop = restWithUser();
  const paused = () => films.map((video) => video.paused);
  window.dispatchEvent(new Event('blur'));
  expect(paused()).toEqual([true, false, true]);
  window.dispatchEvent(new Event('pointermove'));
  expect(paused()).toEqual([false, false, true]);
  window.dispatchEvent(new Event('blur'));
  films[0]?.remove();
  window.dispatchEvent(new Event('blur'));
  window.dispatchEvent(new Event('pointermove'));
  // Nobody would ever see it again.
  expect(films[0]?.paused).toBe(true);
  stop();
  for (const video of films) video.remove();
});
