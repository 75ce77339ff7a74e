import { expect, it } from 'vitest';
import type { XmlElement } from '../../chats/stanza';
import { OwnAddresses } from './own-addresses';

it('tells of addresses together, once the other device can relate them', async () => {
  const sent: XmlElement[] = [];
  const addresses = new OwnAddresses((content) => sent.push(content));
  const told = () =>
    sent.splice(0).map((content) => {
      const transport = content.getChild('transport');
      const ports = transport?.getChildren('candidate').map(({ attrs }) => attrs.port);
      return [transport?.attrs.ufrag, ports?.join(' ')];
    });
  const find = (ufrag: string, port: number, type = 'typ host') => {
    const candidate = `candidate:1 1 udp 9 192.0.2.7 ${port} ${type}`;
    addresses.add(new RTCIceCandidate({ candidate, usernameFragment: ufrag, sdpMid: '0' }));
  };
  const soon = () => new Promise((resolve) => setTimeout(resolve, 100));

  find('new1', 5001);
  find('new1', 5002);
  await soon();
  expect(told()).toEqual([]);
  addresses.haveDescribed(describe('new1', 5001));
  expect(told()).toEqual([['new1', '5002']]);
  find('new1', 5003);
  find('new1', 9, 'typ host tcptype active');
  find('new1', 5004);
  find('new2', 5005);
  await soon();
  expect(told()).toEqual([['new1', '5003 5004']]);
  addresses.haveDescribed(describe('new2', 5006));
  expect(told()).toEqual([['new2', '5005']]);
});

function describe(ufrag: string, port: number): string {
  return [
    ...['v=0', 'o=- 1 2 IN IP4 127.0.0.1', 's=-', 't=0 0', 'm=audio 9 UDP/TLS/RTP/SAVPF 111'],
    ...[
      `a=ice-ufrag:${ufrag}`,
      'a=ice-pwd:secret',
      `a=candidate:1 1 udp 9 192.0.2.7 ${port} typ host`,
    ],
    '',
  ].join('\r\n');
}
