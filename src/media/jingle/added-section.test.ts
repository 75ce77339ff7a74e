import { expect, it } from 'vitest';
import { alongOffer } from './added-section';

it('answers with no header extension that the offer doesn’t have', () => {
  const head = 'v=0\r\no=- 1 2 IN IP4 127.0.0.1\r\ns=-\r\nt=0 0\r\n';
  const section = 'm=video 9 UDP/TLS/RTP/SAVPF 96\r\na=mid:1\r\n';
  const shared = 'a=extmap:4 urn:ietf:params:rtp-hdrext:sdes:mid\r\n';
  const answer = `${head}${section}a=extmap:13 urn:3gpp:video-orientation\r\n${shared}`;
  expect(alongOffer(answer, head + section + shared)).toBe(head + section + shared);
  expect(alongOffer(answer, answer)).toBe(answer);
});
