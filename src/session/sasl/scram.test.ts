import { expect, it } from 'vitest';
import { ScramMechanism } from './scram';

// The exchange of RFC 5802, section 5.
const NONCE = 'fyko+d2lbbFgONRv9qkxdawL';
const CREDENTIALS = { username: 'user', password: 'pencil' };
const SERVER_FIRST = `r=${NONCE}3rfcNHYJY1ZVvWVs7j,s=QSXCR+Q6sek8bf92,i=4096`;
const SERVER_FINAL = 'v=rmF9pqV8S7suAoZWja4dJRkFsKQ=';

async function exchange(serverFirst = SERVER_FIRST) {
  const mechanism = new ScramMechanism('SHA-1', NONCE);
  const first = await mechanism.response(CREDENTIALS);
  mechanism.challenge(serverFirst);
  const final = await mechanism.response(CREDENTIALS);
  return { mechanism, first, final };
}

it('proves the password as the standard shows it', async () => {
  const { mechanism, first, final } = await exchange();
  expect(first).toBe(`n,,n=user,r=${NONCE}`);
  expect(final).toBe(`c=biws,r=${NONCE}3rfcNHYJY1ZVvWVs7j,p=v0X8v3Bz2T0CJGbJQyF0X+HI4Ts=`);
  expect(() => mechanism.finish(SERVER_FINAL)).not.toThrow();
});

it('proves it with the newer hash too, as RFC 7677 shows it', async () => {
  const mechanism = new ScramMechanism('SHA-256', 'rOprNGfwEbeRWgbNEkqO');
  await mechanism.response(CREDENTIALS);
  const nonce = 'rOprNGfwEbeRWgbNEkqO%hvYDpWUa2RaTCAfuxFIlj)hNlF$k0';
  mechanism.challenge(`r=${nonce},s=W22ZaJ0SNY7soEsUEjb6gQ==,i=4096`);
  const proof = 'dHzbZapWIk4jUhN+Ute9ytag9zjfMHgsqmmiz7AndVQ=';
  expect(await mechanism.response(CREDENTIALS)).toBe(`c=biws,r=${nonce},p=${proof}`);
  const signature = '6rriTRBi23WpRR/wtup+mMhUZUn/dB5nLTJRsjl95G4=';
  expect(() => mechanism.finish(`v=${signature}`)).not.toThrow();
});

it('takes the proof of the server from a last challenge too', async () => {
  const { mechanism } = await exchange();
  mechanism.challenge(SERVER_FINAL);
  expect(await mechanism.response(CREDENTIALS)).toBe('');
  expect(() => mechanism.finish(null)).not.toThrow();
});

it.each([
  ['a wrong signature', SERVER_FINAL.replace('rm', 'Rm'), 'server-not-proven'],
  ['no signature', null, 'server-not-proven'],
  ['an error', 'e=unknown-user', 'unknown-user'],
])('does not believe a success with %s', async (_case, text, condition) => {
  const { mechanism } = await exchange();
  expect(() => mechanism.finish(text)).toThrow(
    expect.objectContaining({ name: 'SASLError', condition }),
  );
});

it('does not believe a success before it has proven anything', async () => {
  const mechanism = new ScramMechanism('SHA-1');
  await mechanism.response(CREDENTIALS);
  expect(() => mechanism.finish('v=')).toThrow('server-not-proven');
});

it.each([
  ['a foreign nonce', SERVER_FIRST.replace('fyko', 'xyko')],
  ['only the own nonce', `r=${NONCE},s=QSXCR+Q6sek8bf92,i=4096`],
  ['no iteration count', SERVER_FIRST.replace(',i=4096', '')],
])('refuses a challenge with %s', async (_case, serverFirst) => {
  await expect(exchange(serverFirst)).rejects.toMatchObject({ name: 'SASLError' });
});

it('completes without a salt and escapes the name', async () => {
  expect((await exchange(`r=${NONCE}x,i=1`)).final).toMatch(/^c=biws,r=.+x,p=.{28}$/);
  const first = new ScramMechanism('SHA-1', NONCE).response({ username: 'a=b,c', password: '' });
  expect(first).toBe(`n,,n=a=3Db=2Cc,r=${NONCE}`);
});
