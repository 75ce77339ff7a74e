/*
 * Renders chirps offline and measures the finished samples, so the tests need neither speakers nor
 * real time. The helper reports the loudest sample and the moment after which the sound stays
 * under 0.0005.
 */
import { expect, it } from 'vitest';
import { ASSISTANT_VOICES } from '../../platform/assistant-prefs';
import { synthAssistantVoice } from './synth';

const RATE = 44_100;

async function chirp(
  voice: 'soft' | (typeof ASSISTANT_VOICES)[number]['id'],
  mode: 'hello' | 'reply',
  volume = 1,
) {
  // Two seconds hold even the longest greeting: 0.095 + 1.3 + 0.025 = 1.42 s.
  const context = new OfflineAudioContext(1, RATE * 2, RATE);
  synthAssistantVoice(context, { voice, volume, mode }, 0);
  const samples = (await context.startRendering()).getChannelData(0);
  const last = samples.findLastIndex((sample) => Math.abs(sample) > 0.0005);
  return {
    peak: samples.reduce((most, one) => Math.max(most, Math.abs(one)), 0),
    seconds: last / RATE,
  };
}

it.each(ASSISTANT_VOICES)('speaks in the voice "$id"', async ({ id }) => {
  const { peak, seconds } = await chirp(id, 'hello');
  expect(peak).toBeGreaterThan(0.05);
  expect(peak).toBeLessThan(0.9);
  expect(seconds).toBeGreaterThan(0.8);
});

it('answers more briefly than it greets, and says nothing at no volume', async () => {
  const hello = await chirp('soft', 'hello');
  const reply = await chirp('soft', 'reply');
  // That is 0.682 s; one digit of precision lets the measured end lie up to 0.05 s away, as the
  // tail fades out early.
  expect(reply.seconds).toBeCloseTo(0.095 + 0.57 * 1.03, 1);
  expect(reply.seconds).toBeLessThan(hello.seconds * 0.7);
  expect((await chirp('soft', 'hello', 0)).peak).toBe(0);
});
