import { expect, it } from 'vitest';
import { isPublicHttpUrl } from './public-url';

it.each([
  ['https://share.household.test:5281/a/b.bin?c=d', true],
  ['http://8.8.8.8/', true],
  ['http://172.32.0.1/', true],
  ['http://[2001:db8::1]/', true],
  ['http://[::ffff:8.8.8.8]/', true],
  ['http://10.local.example.org/', true],
  ['https://mama:secret@example.org/', false],
  ['ftp://example.org/', false],
  ['example.org', false],
  ['http://localhost/', false],
  ['http://router.LOCAL./', false],
  ['http://a.localhost/', false],
  ['http://127.1/', false],
  ['http://0x7f000001/', false],
  ['http://172.16.0.1/', false],
  ['http://192.168.1.1./', false],
  ['http://169.254.169.254/', false],
  ['http://224.0.0.1/', false],
  ['http://[::]/', false],
  ['http://[::1]/', false],
  ['http://[::ffff:127.0.0.1]:8080/', false],
  ['http://[::ffff:a00:1]/', false],
  ['http://100.101.102.103/', false],
  ['http://[::127.0.0.1]/', false],
  ['http://[64:ff9b::192.168.1.1]/', false],
  ['http://[2002:c0a8:101::]/', false],
  ['http://[fec0::1]/', false],
  ['http://[fe80::1]/', false],
  ['http://[fd12:3456::1]/', false],
])('judges %s: %s', (url, isPublic) => {
  expect(isPublicHttpUrl(url)).toBe(isPublic);
});
