import { afterEach, expect, it, vi } from 'vitest';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { openGeo, setGeoSessionSharing } from './session';
import { useGeoLink } from './state';

const PAPA = bareJid('papa@household.test');
const MAMA = bareJid('mama@household.test');

afterEach(() => {
  useSession.getState().reset();
  vi.restoreAllMocks();
});

it('says so when nobody hears where the user is', async () => {
  const coords = { latitude: 55.75, longitude: 37.62, accuracy: 10 };
  const receiver = {
    watchPosition: vi.fn((onPosition: PositionCallback) => {
      // A slow one: it finds the place once.
      if (receiver.watchPosition.mock.calls.length === 1) {
        onPosition({ coords } as GeolocationPosition);
      }
      return 1;
    }),
    clearWatch() {},
  };
  vi.spyOn(navigator, 'geolocation', 'get').mockReturnValue(receiver as unknown as Geolocation);
  useSession.getState().setOnline(`${MAMA}/desk`);
  useSession.getState().setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
  openGeo(PAPA);
  await expect(setGeoSessionSharing(true)).rejects.toMatchObject({ code: 'no_line' });
  const { session } = useGeoLink.getState();
  expect(session?.isSharing).toBe(true);
  expect(session?.pins.get(MAMA)).toMatchObject({ lat: 55.75, isSharing: true });
});
