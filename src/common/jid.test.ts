import { expect, it } from 'vitest';
import { bareJid, jidDomain, jidLocal, jidResource } from './jid';

it('takes a full JID apart and compares accounts in lower case', () => {
  const jid = 'Mama@Household.Test/Phone/2';
  expect([bareJid(jid), jidDomain(jid), jidLocal(jid), jidResource(jid)]).toEqual([
    'mama@household.test',
    'household.test',
    'mama',
    'Phone/2',
  ]);
  expect([jidDomain('household.test'), jidLocal('household.test')]).toEqual(['household.test', '']);
});
