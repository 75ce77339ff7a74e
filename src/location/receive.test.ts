import { afterEach, expect, it } from 'vitest';
import { xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { saveRoomRecipients } from '../omemo/room-recipients';
import { geoElement } from './elements';
import { takeGeoControl } from './receive';
import { useGeoLink } from './state';

const ME = bareJid('anna@household.test');
const BORIS = bareJid('boris@household.test');
const ROOM = bareJid('family@groups.household.test');

afterEach(() => useSession.getState().reset());

it('changes the map of a group only by what all in it hear', () => {
  const session = useSession.getState();
  session.setOnline(`${ME}/desk`);
  session.setContacts([{ jid: ROOM, name: 'Семья', kind: 'group' }]);
  session.setMucOccupant(ROOM, 'boris', true, BORIS);
  saveRoomRecipients(ME, ROOM, [BORIS]);
  useGeoLink.setState({
    session: {
      ...{ peer: ROOM, id: 'g1', isOpen: true, isSharing: false, status: '', meet: null },
      pins: new Map(),
    },
  });
  const meetAt = (type: string, lat: number) => {
    const meet = geoElement('geo-meet', 'g1', { lat, lon: 37 });
    takeGeoControl(xml('message', { type, from: `${ROOM}/boris` }, meet), 0);
    return useGeoLink.getState().session?.meet;
  };
  expect(meetAt('groupchat', 55)).toEqual({ lat: 55, lon: 37 });
  expect(meetAt('chat', 56)).toEqual({ lat: 55, lon: 37 });
});
