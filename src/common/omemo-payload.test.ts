import { expect, it } from 'vitest';
import { openOmemoPayload, sealOmemoPayload } from './omemo-payload';

const reopened = (text: string) => {
  const { keyAndTag, iv, payload } = sealOmemoPayload(text);
  return openOmemoPayload(keyAndTag, iv, payload);
};

it('opens a text without the blanks at its ends, and in no time whatever it holds', {
  timeout: 5_000,
}, () => {
  const long = `ужин${' '.repeat(200_000)}\nготов`;
  const texts = [` \t${long}\t `, '\n🙂 ', 'я', ' \t', ''];
  expect(texts.map(reopened)).toEqual([long, '\n🙂', 'я', '', '']);
});
