/*
 * Follows accounts through login, lost connection and logout, and checks what lives exactly as
 * long as they do. The tests drive the session store by hand and look at what currentAccount,
 * perAccount and whileLoggedIn make of it: first at state in memory, then at records in
 * localStorage.
 */
import { beforeEach, expect, it } from 'vitest';
import { currentAccount, perAccount, whileLoggedIn } from './account';
import { useSession } from './store';

const ANNA = 'anna@household.test';
const PAPA = 'papa@household.test';

const session = () => useSession.getState();

beforeEach(() => {
  localStorage.clear();
  session().reset();
});

it('lasts from the login to the logout, on and off line', () => {
  const texts = perAccount(() => [] as string[]);
  const log: string[] = [];
  whileLoggedIn(({ jid }) => {
    log.push(`${jid} comes`);
    return () => log.push(`${jid} goes`);
  });

  session().setConnecting(ANNA);
  const account = currentAccount();
  texts().push('тайна');
  session().setOnline(`${ANNA}/desk`);
  session().setReconnecting();
  session().setConnecting(ANNA);
  // Losing the connection and coming back keeps the same account object, and with it the array.
  expect([account.isCurrent(), texts()]).toEqual([true, ['тайна']]);

  session().reset();
  expect([account.isCurrent(), currentAccount().jid, texts()]).toEqual([false, '', []]);
  session().setOnline(`${PAPA}/desk`);
  expect([currentAccount().jid, texts()]).toEqual([PAPA, []]);
  session().reset();
  session().setOnline(`${ANNA}/desk`);
  // The address is the same but the account object is new, so the old one doesn't become current
  // again and the texts start empty.
  expect([account.isCurrent(), texts()]).toEqual([false, []]);
  expect(log).toEqual(
    [ANNA, ANNA, PAPA, PAPA, ANNA].map((jid, at) => `${jid} ${at % 2 ? 'goes' : 'comes'}`),
  );
});

it('keeps a record for each account, as another tab has left it', () => {
  const readWords = (stored: unknown) => (Array.isArray(stored) ? stored.map(String) : ['нет']);
  const words = perAccount(({ record }) => record('test.words:', readWords));
  // With nobody logged in a write is refused, and read gives what readWords makes of undefined.
  expect([words().write(['ничьё']), words().read(), localStorage.length]).toEqual([
    false,
    ['нет'],
    0,
  ]);

  session().setOnline(`${ANNA}/desk`);
  // This record keeps its storage key beyond the logout, while words() moves on to the next
  // account.
  const ofAnna = words();
  expect([ofAnna.write(['раз']), words().read()]).toEqual([true, ['раз']]);
  // Stands for another tab. A record compares the stored text at each read, so it notices the
  // change.
  localStorage.setItem(`test.words:${ANNA}`, '["два"]');
  expect(words().read()).toEqual(['два']);
  localStorage.setItem(`test.words:${ANNA}`, '["два');
  expect(words().read()).toEqual(['нет']);

  session().reset();
  session().setOnline(`${PAPA}/desk`);
  expect(words().read()).toEqual(['нет']);
  // What has waited is still written where it belongs.
  ofAnna.write(['три']);
  expect([words().read(), ofAnna.read()]).toEqual([['нет'], ['три']]);
  ofAnna.write(null);
  expect(localStorage.getItem(`test.words:${ANNA}`)).toBeNull();
});
