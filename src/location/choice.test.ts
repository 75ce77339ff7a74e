import { afterEach, expect, it } from 'vitest';
import { useSession } from '../chats/store';
import { isGeoAllowed, setGeoDenied, setGeoNick, setGeoSharing, useGeoChoice } from './choice';
import { useGeoShare } from './state';
import './sharing';
import { bareJid } from '../common/jid';

const PAPA = bareJid('papa@household.test');

afterEach(() => useSession.getState().reset());

it('shows the place to nobody whom the server has put on the list since', () => {
  const session = useSession.getState();
  session.setOnline('vera@household.test/desk');
  session.setContacts([{ jid: PAPA, name: 'Папа', subscription: 'both' }]);
  setGeoSharing(true);
  const stranger = bareJid('boris@household.test');
  session.setContacts([{ jid: stranger, name: 'Мама', subscription: 'both' }]);
  expect([PAPA, stranger].map(isGeoAllowed)).toEqual([true, false]);
  setGeoDenied(stranger, false);
  setGeoDenied(PAPA, true);
  expect([PAPA, stranger].map(isGeoAllowed)).toEqual([false, true]);
});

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
  expect(useGeoChoice.getState()).toMatchObject({
    isSharing: false,
    denied: [],
    known: [],
    nick: '',
  });
  logIn('mama');
  expect(useGeoChoice.getState()).toMatchObject({ isSharing: true, denied: [PAPA] });
  expect(useGeoChoice.getState().nick).toHaveLength(24);
  expect(useGeoShare.getState()).toEqual({ hasFix: false, error: null });
});
