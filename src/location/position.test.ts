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

it('asks a receiver that has fallen silent, and says when it no longer knows the place', async () => {
  const heard: string[] = [];
  stop = followPosition({
    onPosition: () => heard.push('here'),
    onTrouble: ({ code }) => heard.push(code),
  });
  await vi.advanceTimersByTimeAsync(45_000);
  expect(heard).toEqual(['here', 'here', 'here']);
  receiver.isInTunnel = true;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(heard.splice(0)).toEqual(['here', 'here', 'here', 'gps_lost']);
  receiver.isInTunnel = false;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(heard).toEqual(['here']);
});

/** Like those of computers that stand still: it tells of the first place, and then only who asks. */
function makeReceiver() {
  const fake = {
    isInTunnel: false,
    getCurrentPosition(onPosition: PositionCallback, onError: PositionErrorCallback): void {
      if (fake.isInTunnel) onError({ code: 2 } as GeolocationPositionError);
      else onPosition({ coords: HOME } as GeolocationPosition);
    },
    watchPosition(onPosition: PositionCallback, onError: PositionErrorCallback): number {
      fake.getCurrentPosition(onPosition, onError);
      return 1;
    },
    clearWatch() {},
  };
  return fake;
}
