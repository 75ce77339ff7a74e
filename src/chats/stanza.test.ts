import { expect, it } from 'vitest';
import { newStanzaId, parseXml, xml } from './stanza';

it('builds elements whose optional parts may be absent', () => {
  const body = 'a < b & "c"';
  const message = xml(
    'message',
    { to: 'anna@household.test', id: undefined, n: 3 },
    xml('body', null, body),
    null,
    [xml('x', { xmlns: 'urn:x' }), false],
  );
  expect(message.toString()).toBe(
    '<message to="anna@household.test" n="3"><body>a &lt; b &amp; "c"</body><x xmlns="urn:x"/></message>',
  );
  expect(parseXml(message.toString())?.getChildText('body')).toBe(body);
  expect(message.getChild('x', 'urn:x')?.getNS()).toBe('urn:x');
  expect(message.getChildText('subject')).toBeNull();
});

it('leaves out what would make the server close the stream', () => {
  const halfEmoji = '👋'.slice(0, 1);
  const built = xml('body', { a: 'x\u0000y' }, `line\nnext\u0008${halfEmoji}👋\uffff`);
  expect(built.attrs.a).toBe('xy');
  expect(built.getText()).toBe('line\nnext👋');
});

it.each(['', 'text', '<a>', '<a><b></a>', '<a>&nbsp;</a>'])(
  'does not take %j for an element',
  (text) => {
    expect(parseXml(text)).toBeNull();
  },
);

it('makes ids of letters and digits that do not repeat', () => {
  const ids = new Set(Array.from({ length: 500 }, () => newStanzaId('sid')));
  expect(ids.size).toBe(500);
  for (const id of ids) expect(id).toMatch(/^sid[a-z0-9]{20}$/);
});
