import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { followPosition } from './position';

const HOME = { latitude: 55.75, longitude: 37.62, accuracy: 10 } as GeolocationCoordinates;

let receiver: ReturnType<typeof makeReceiver>;
let stop = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  receiver = makeReceiver();
  vi.spyOn(navigator, 'geolocation', 'get').mockReturnValue(receiver as unknown as Geolocation);
});
afterEach(() => {
  stop();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

it('listens anew to a silent receiver, and says when it no longer knows the place', async () => {
  const heard: string[] = [];
  stop = followPosition({
    onPosition: () => heard.push('here'),
    onTrouble: ({ code }) => heard.push(code),
  });
  await vi.advanceTimersByTimeAsync(45_000);
  expect(heard).toEqual(['here', 'here', 'here']);
  await vi.advanceTimersByTimeAsync(12_000);
  // Whoever comes late waits for nothing.
  const stopSecond = followPosition({ onPosition: () => heard.push('here too') });
  await vi.advanceTimersByTimeAsync(0);
  stopSecond();
  expect(heard.splice(3)).toEqual(['here', 'here too']);
  receiver.isInTunnel = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(heard.splice(0)).toEqual(['here', 'here', 'here', 'gps_lost']);
  receiver.isInTunnel = false;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(heard).toEqual(['here']);
});

/** Like those of computers that stand still: it tells of a place once, to whoever begins to listen. */
function makeReceiver() {
  const fake = {
    isInTunnel: false,
    watchPosition(onPosition: PositionCallback, onError: PositionErrorCallback): number {
      if (fake.isInTunnel) onError({ code: 2 } as GeolocationPositionError);
      else onPosition({ coords: HOME } as GeolocationPosition);
      return 1;
    },
    clearWatch() {},
  };
  return fake;
}
