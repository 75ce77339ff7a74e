import { expect, it } from 'vitest';
import { sdpFingerprint, shownFingerprint } from './certificate';

/** Line ends for JavaScript, but not for descriptions. */
const [LINE_SEPARATOR, NO_BREAK_SPACE] = ['\u2028', '\u00a0'];

it('lets nobody choose the certificate that is read of the connection', async () => {
  const [caller, callee] = [new RTCPeerConnection(), new RTCPeerConnection()];
  caller.onicecandidate = ({ candidate }) => candidate && callee.addIceCandidate(candidate);
  callee.onicecandidate = ({ candidate }) => candidate && caller.addIceCandidate(candidate);
  caller.addTransceiver('audio');
  await caller.setLocalDescription();
  const { type, sdp = '' } = caller.localDescription ?? { type: 'offer' };
  const wished = ['a=fingerprint:sha-256', 'AA:BB'].join(NO_BREAK_SPACE);
  const foundation = ['1', wished, ''].join(LINE_SEPARATOR);
  const address = `a=candidate:${foundation} 1 udp 1 192.0.2.1 9 typ host`;
  await callee.setRemoteDescription({ type, sdp: `${sdp}${address}\r\n` });
  await callee.setLocalDescription();
  await caller.setRemoteDescription(callee.localDescription ?? { type: 'answer' });
  expect(callee.remoteDescription?.sdp).toContain(wished);

  const own = sdpFingerprint(sdp);
  expect(own).toMatch(/^sha-256 (?:[\dA-F]{2}:){31}/);
  expect(sdpFingerprint(callee.remoteDescription?.sdp)).toBe(own);
  await expect.poll(() => shownFingerprint(callee), { timeout: 10_000 }).toBe(own);
  caller.close();
  callee.close();
});
