import { expect, it, vi } from 'vitest';
import { openDevices } from './recording';
import { mixScreenAudio } from './screen-audio';

it('mixes nothing where the sound graph stays still, and leaves none open', async () => {
  const life = new AbortController();
  const [track] = (await openDevices({ audio: true }, life.signal)).getTracks();
  if (!track) throw new Error('no microphone');
  const context = new AudioContext();
  await context.suspend();
  vi.spyOn(context, 'resume').mockReturnValue(new Promise(() => {}));
  expect(await mixScreenAudio(track, track, () => context, 10)).toBeNull();
  await vi.waitFor(() => expect(context.state).toBe('closed'));
  life.abort();
});
