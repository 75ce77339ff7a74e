import { expect, it } from 'vitest';
import { redactLogData, redactLogText } from './redact';

const KEY = 'ab'.repeat(32);

it.each([
  [
    '<message to="a@b"><body xml:lang="ru">Код 1234</body><x/></message>',
    '<message to="a@b"><body>[redacted]</body><x/></message>',
  ],
  ['<Secret a="1">k<body>x</secret>y</body>', '<Secret>[redacted]</Secret>y</body>'],
  ['<body/>a<bodyguard>b</bodyguard>', '<body/>a<bodyguard>b</bodyguard>'],
  ['see aesgcm://share.home/1.bin#00ff, ok', 'see [private URL] ok'],
  [`key ${KEY}.`, 'key [redacted key].'],
  [`bot 12345678:${'x'.repeat(30)} on`, 'bot [redacted token] on'],
  [`GET /bot12345678:${'x'.repeat(30)}/getMe`, 'GET /bot[redacted token]/getMe'],
  ['password = "a \\"b\\" c", user=mama', 'password = [redacted], user=mama'],
  ["bypass='x y' {token:abc}", 'bypass=[redacted] {token:[redacted]}'],
])('redacts %s', (text, expected) => {
  // The case of the first start tag survives only where no earlier rule rewrote the element.
  expect(redactLogText(text).toLowerCase()).toBe(expected.toLowerCase());
});

it('redacts private members at any depth and keeps what helps to find a fault', () => {
  const data = {
    size: 3,
    fileName: 'passport.pdf',
    list: [{ Body: { deep: 'x' }, previewURL: 'x', passwordHint: 'x', peer: 'pass=1' }],
    error: { name: 'TypeError', message: 'token=5' },
    contact: { name: 'Мама' },
    cat: { name: 'Terror' },
    cut: { head: 'x', tail: 'x' },
  };
  expect(redactLogData(data)).toEqual({
    size: 3,
    fileName: '[redacted]',
    list: [
      {
        Body: '[redacted]',
        previewURL: '[redacted]',
        passwordHint: '[redacted]',
        peer: 'pass=[redacted]',
      },
    ],
    error: { name: 'TypeError', message: 'token=[redacted]' },
    contact: { name: '[redacted]' },
    cat: { name: '[redacted]' },
    cut: { head: '[redacted]', tail: '[redacted]' },
  });
});

it.each(['<body>', '<body ', '<secret a="', 'pass="', "token='", '</body   ', 'password ', 'a:'])(
  'stays quick on 200,000 characters of %j',
  (piece) => {
    const text = piece.repeat(200_000 / piece.length);
    // The work of this process alone: a busy machine makes nothing slower.
    const before = process.cpuUsage();
    redactLogText(text);
    redactLogText(`${text}>`);
    expect(process.cpuUsage(before).user / 1000).toBeLessThan(1_000);
  },
);
