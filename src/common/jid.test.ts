import { expect, it } from 'vitest';
import { bareJid, jidDomain, jidLocal, jidResource, readableJid } from './jid';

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

it('shows which address only looks like another one', () => {
  // The first name is Russian throughout, the second host in one letter.
  const shown = {
    'рара@household.test': 'xn--80aa0cb@household.test',
    'papa@hоusehold.test': 'papa@xn--husehold-nbh.test',
    'mama_2@household.test': 'mama_2@household.test',
    'мама@семья.рф': 'мама@семья.рф',
  };
  expect(Object.keys(shown).map(readableJid)).toEqual(Object.values(shown));
});
