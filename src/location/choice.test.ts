import { afterEach, expect, it } from 'vitest';
import { useSession } from '../chats/store';
import { setGeoDenied, setGeoNick, setGeoSharing, useGeoChoice } from './choice';
import { useGeoShare } from './state';
import './sharing';
import { bareJid } from '../common/jid';

const PAPA = bareJid('papa@household.test');

afterEach(() => useSession.getState().reset());

it('shares only the place of who has said so, also after others were logged in', () => {
  const logIn = (user: string) => {
    useSession.getState().reset();
    useSession.getState().setOnline(`${user}@household.test/desk`);
  };
  logIn('mama');
  setGeoSharing(true);
  setGeoDenied(PAPA, true);
  setGeoNick(`  ${'Мама'.repeat(10)}`);
  logIn('anna');
  expect(useGeoChoice.getState()).toEqual({ isSharing: false, denied: [], icon: '', nick: '' });
  logIn('mama');
  expect(useGeoChoice.getState()).toMatchObject({ isSharing: true, denied: [PAPA] });
  expect(useGeoChoice.getState().nick).toHaveLength(24);
  expect(useGeoShare.getState()).toEqual({ hasFix: false, error: null });
});
