import { beforeAll } from 'vitest';
import { figure, timed } from '../../bench/figure';
import type { BareJid } from '../common/jid';
import { geoElement, PEOPLE_GEO_SESSION, sendGeoElement } from '../location/elements';
import { householdAccounts } from '../session/testing';
import { logIn, sendChatMessage, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

let reader: BareJid;

beforeAll(async () => {
  startClient();
  const [{ mama, papa }, { client }] = await Promise.all([householdAccounts(), openClientFrame()]);
  await Promise.all([logIn(mama), client.logIn(papa)]);
  reader = papa.jid;
  // The first message also makes the session.
  await sendChatMessage(reader, 'Я выхожу');
}, 120_000);

const write = () => timed(() => sendChatMessage(reader, 'Купить хлеба?'));

/**
 * Until a text has left that is written while everybody is told where the user is. One person is told
 * after the other, so it waits behind one of them at most, however many there are.
 */
figure('geo.round', {
  rounds: 31,
  async value() {
    const place = { lat: 55.75, lon: 37.62, icon: 'planet', nick: 'Мама' };
    const told = sendGeoElement(reader, geoElement('geo-pos', PEOPLE_GEO_SESSION, place));
    const waited = await write();
    await told;
    return waited;
  },
  baseline: write,
});
