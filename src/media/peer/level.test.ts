import { afterEach, expect, it, vi } from 'vitest';
import { endSessions, makeTone } from '../testing/sessions';
import { measureAmplitude, measureLevel } from './level';

afterEach(() => {
  endSessions();
  vi.unstubAllGlobals();
});

it('measures many voices with one audio context, and closes it with the last', async () => {
  const tones = [makeTone(), makeTone(), makeTone()].map((tone) => new MediaStream([tone]));
  const contexts: AudioContext[] = [];
  const Context = AudioContext;
  vi.stubGlobal('AudioContext', function openContext() {
    contexts.push(new Context());
    return contexts.at(-1);
  });
  const [loud, muted] = tones;
  for (const track of muted?.getTracks() ?? []) track.enabled = false;
  const meters = tones.map((stream) => measureAmplitude(stream));
  await vi.waitFor(() => expect(meters[0]?.read()).toBeGreaterThan(0.1), 5000);
  expect(meters[1]?.read()).toBe(0);
  meters.pop()?.stop();
  await vi.waitFor(() => expect(meters[0]?.read()).toBeGreaterThan(0.1));
  for (const meter of meters) meter.stop();
  // Told twice, as effects may be.
  meters[0]?.stop();
  expect(contexts.map(({ state }) => state)).toEqual(['closed']);

  if (loud) measureLevel(loud).stop();
  expect(contexts).toHaveLength(2);
});

it('lets browsers forget the voices of those who have gone, while somebody still speaks', async () => {
  const [speaker, guest] = [makeTone(), makeTone()].map((tone) => new MediaStream([tone]));
  if (!speaker || !guest) throw new Error('no tones');
  const contexts: AudioContext[] = [];
  const Context = AudioContext;
  vi.stubGlobal('AudioContext', function openContext() {
    contexts.push(new Context());
    return contexts.at(-1);
  });
  const meter = measureAmplitude(speaker);
  for (let visit = 0; visit < 50; visit++) measureAmplitude(guest).stop();
  expect(contexts).toHaveLength(3);
  await vi.waitFor(() => expect(meter.read()).toBeGreaterThan(0.1), 5000);
  expect(contexts.map(({ state }) => state)).toEqual(['closed', 'closed', 'running']);
  meter.stop();
});
