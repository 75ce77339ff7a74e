import { expect, it } from 'vitest';
import { NS, xml } from '../../chats/stanza';
import { candidatesToJingle, jingleCandidateLine } from './candidates';
import { sdpToJingle } from './to-jingle';
import { jingleAnswerToSdp, jingleToSdp } from './to-sdp';

const OFFER = [
  ...['v=0', 'o=- 1 2 IN IP4 127.0.0.1', 's=-', 't=0 0', 'a=group:BUNDLE 0 1'],
  ...['m=audio 9 UDP/TLS/RTP/SAVPF 111 63', 'c=IN IP4 0.0.0.0', 'a=ice-ufrag:abcd'],
  ...['a=ice-pwd:secret', 'a=fingerprint:sha-256 0A:0B', 'a=setup:active', 'a=mid:0'],
  ...['a=sendrecv', 'a=rtcp-mux', 'a=rtpmap:111 opus/48000/2', 'a=rtcp-fb:111 transport-cc'],
  ...['a=fmtp:111 minptime=10;useinbandfec=1', 'a=rtpmap:63 red/48000/2', 'a=fmtp:63 111/111'],
  ...['m=video 9 UDP/TLS/RTP/SAVPF 96', 'c=IN IP4 0.0.0.0', 'a=ice-ufrag:abcd'],
  ...['a=ice-pwd:secret', 'a=fingerprint:sha-256 0A:0B', 'a=setup:active', 'a=mid:1'],
  ...['a=sendonly', 'a=rtcp-mux', 'a=rtpmap:96 VP8/90000', 'a=rtcp-fb:* nack pli'],
  ...['a=extmap:3 urn:x:transport-wide-cc', 'a=extmap:4/sendonly urn:3gpp:video-orientation', ''],
].join('\r\n');

const jingle = (...children: ReturnType<typeof xml>[]) =>
  xml('jingle', { xmlns: NS.JINGLE }, ...children);

it('says the same in SDP after the way through Jingle', () => {
  const { contents, group } = sdpToJingle(OFFER, 'initiator', true);
  expect(group?.getChildren('content').map(({ attrs }) => attrs.name)).toEqual(['0', '1']);
  expect(contents.map(({ attrs }) => attrs.senders)).toEqual(['both', 'initiator']);
  const sdp = jingleToSdp(jingle(...contents), 'offer', 'initiator').split('\r\n');
  for (const line of ['a=rtpmap:111 opus/48000/2', 'a=fmtp:111 minptime=10;useinbandfec=1']) {
    expect(sdp).toContain(line);
  }
  // An offer leaves it to the other side who begins, whatever the browser wrote.
  expect(sdp).toContain('a=setup:actpass');
  expect(sdp).toContain('a=sendonly');
  expect(sdp).toContain('a=rtcp-fb:96 nack pli');
  expect(sdp.filter((line) => line.startsWith('a=fmtp:63'))).toEqual([]);
  const extensions = [
    'a=extmap:3 urn:x:transport-wide-cc',
    'a=extmap:4/sendonly urn:3gpp:video-orientation',
  ];
  expect(sdp.filter((line) => line.startsWith('a=extmap'))).toEqual(extensions);
});

it('names the path in each section of an offer, without which Firefox refuses it', () => {
  const { contents } = sdpToJingle(OFFER, 'initiator', false);
  const shared = contents[1]?.getChild('transport', NS.JINGLE_ICE_UDP);
  if (!shared) throw new Error('no transport');
  // So does Chromium, which tells of the path once.
  Object.assign(shared, { attrs: { xmlns: NS.JINGLE_ICE_UDP }, children: [] });
  const sdp = jingleToSdp(jingle(...contents), 'offer', 'initiator');
  const path = ['a=ice-ufrag:abcd', 'a=ice-pwd:secret', 'a=fingerprint:sha-256 0A:0B'];
  for (const section of sdp.split(/^(?=m=)/m).slice(1)) {
    for (const line of path) expect(section.split(line)).toHaveLength(2);
  }
});

it('offers only what is needed of all that the browser can do', async () => {
  const pc = new RTCPeerConnection();
  for (const kind of ['audio', 'video']) pc.addTransceiver(kind);
  const { sdp = '' } = await pc.createOffer();
  pc.close();
  const { contents } = sdpToJingle(sdp, 'initiator', true);
  const codecs = contents.map((content) =>
    content
      .getChild('description')
      ?.getChildren('payload-type')
      .map(({ attrs }) => attrs.name),
  );
  expect(codecs).toEqual([['opus'], ['VP8', 'rtx', 'H264', 'rtx']]);
  expect(String(jingle(...contents)).length).toBeLessThan(3500);
});

it('answers each section of the offer, and refuses those that the answer leaves out', () => {
  const { contents } = sdpToJingle(OFFER, 'responder', false);
  const [audio] = contents;
  if (!audio) throw new Error('no audio');
  // Whoever names contents after what they carry is understood, too.
  audio.attrs.name = 'audio';
  const sdp = jingleAnswerToSdp(jingle(audio), OFFER);
  expect(sdp).toContain('a=group:BUNDLE 0 1\r\n');
  expect(sdp).toContain('a=mid:0\r\na=sendrecv\r\n');
  expect(sdp).toContain(
    'm=video 0 UDP/TLS/RTP/SAVPF 0\r\nc=IN IP4 0.0.0.0\r\na=mid:1\r\na=inactive',
  );
});

it.each([
  'candidate:1 1 udp 2122260223 192.168.1.2 54321 typ host',
  'candidate:2 1 udp 1686052607 203.0.113.9 40001 typ srflx raddr 10.0.0.5 rport 40000',
  'candidate:3 1 tcp 1518280447 fd00::2 4000 typ host tcptype passive',
])('carries %s', (line) => {
  const extended = `${line} generation 3 ufrag abcd network-id 1`;
  const content = candidatesToJingle('0', [extended], { ufrag: 'abcd', pwd: 'secret' });
  const candidate = content?.getChild('transport')?.getChild('candidate');
  expect(jingleCandidateLine(candidate?.attrs ?? {})).toBe(line);
});

it('lets nobody add lines of his own to a description', () => {
  const { contents } = sdpToJingle(OFFER, 'initiator', false);
  const [audio] = contents;
  if (!audio) throw new Error('no audio');
  audio.attrs.name = '0\r\na=inactive';
  for (const [id, uri] of [
    ['1', 'urn:x\r\na=inactive'],
    ['256', 'urn:x'],
    ['', 'urn:x'],
  ]) {
    const extension = xml('rtp-hdrext', { xmlns: NS.JINGLE_RTP_HDREXT, id, uri });
    audio.getChild('description')?.append(extension);
  }
  const lines = jingleToSdp(jingle(audio), 'offer', 'initiator').split('\r\n');
  expect(lines).not.toContain('a=inactive');
  expect(lines.filter((line) => line.startsWith('a=extmap'))).toEqual([]);
});

it('reads no more of a description than a browser can take without standing still', () => {
  const { contents } = sdpToJingle(OFFER, 'initiator', false);
  const [audio] = contents;
  if (!audio) throw new Error('no audio');
  const codec = audio.getChild('description')?.getChild('payload-type');
  const feedback = xml('rtcp-fb', { xmlns: NS.JINGLE_RTP_RTCP_FB, type: 'nack' });
  for (let count = 0; count < 3000; count++) codec?.append(feedback);
  const many = Array.from({ length: 200 }, () => audio);
  const lines = jingleToSdp(jingle(...many), 'offer', 'initiator').split('\r\n');
  expect(lines.length).toBeLessThan(1000);
});
