import { afterEach, expect, it, vi } from 'vitest';
import { NS, xml } from '../../chats/stanza';
import { areConnected, endSessions, hears, makeSides, type Side } from '../testing/sessions';
import { sdpIceCredentials } from './credentials';

afterEach(() => {
  endSessions();
  vi.restoreAllMocks();
});

it('connects two devices by what each tells the other, and carries sound both ways', async () => {
  const { caller, callee } = makeSides();
  await caller.session.initiate();
  await areConnected(caller, callee);
  await Promise.all([hears(caller), hears(callee)]);
});

it('keeps addresses that come before the offer', async () => {
  const { caller, callee } = makeSides((action) => (action === 'session-initiate' ? 500 : 0));
  await caller.session.initiate();
  await areConnected(caller, callee);
});

it('lets whoever answers only listen, or only speak', async () => {
  const { caller, callee } = makeSides();
  caller.session.engine.pc.addTransceiver('video');
  const answer = callee.session.answer.bind(callee.session);
  callee.session.answer = (offer) => answer(offer, { audio: 'recvonly', video: 'sendonly' });
  await caller.session.initiate();
  await areConnected(caller, callee);
  const directions = ({ session }: Side) =>
    session.engine.pc.getTransceivers().map(({ currentDirection }) => currentDirection);
  expect(directions(caller)).toEqual(['sendonly', 'recvonly']);
  expect(directions(callee)).toEqual(['recvonly', 'sendonly']);
});

it('tries no more addresses than a device can have', async () => {
  const { caller, callee } = makeSides();
  await caller.session.initiate();
  await areConnected(callee);
  const { ufrag } = sdpIceCredentials(caller.session.engine.pc.localDescription?.sdp ?? '');
  const candidates = Array.from({ length: 600 }, (_, index) => {
    const place = { ip: '127.0.0.9', port: `${2000 + index}`, type: 'host' };
    return xml('candidate', {
      ...{ component: '1', foundation: `${index}`, protocol: 'udp', priority: '9' },
      ...place,
    });
  });
  const transport = xml('transport', { xmlns: NS.JINGLE_ICE_UDP, ufrag }, ...candidates);
  callee.session.takeCandidates(xml('jingle', null, xml('content', { name: '0' }, transport)));
  await new Promise((resolve) => setTimeout(resolve, 500));
  const stats = await callee.session.engine.readStats();
  const tried = stats?.filter(({ type }) => type === 'remote-candidate').length;
  expect(tried).toBeGreaterThan(100);
  expect(tried).toBeLessThanOrEqual(200);
});

it('finds a new way without an end of the sound, whoever looks for it, and when both do', async () => {
  const { caller, callee } = makeSides();
  await caller.session.initiate();
  await areConnected(caller, callee);
  for (const seekers of [[callee], [caller], [callee], [caller, callee], [caller]]) {
    const before = agreedPath(caller, callee);
    await Promise.all(seekers.map(({ session }) => session.restart()));
    await vi.waitFor(() => expect(agreedPath(caller, callee)).not.toEqual(before), 10_000);
    await Promise.all([hears(caller), hears(callee)]);
  }
});

it('knows which of several attempts an answer belongs to', async () => {
  let delayMs = 0;
  const { caller, callee } = makeSides(() => delayMs);
  await caller.session.initiate();
  await areConnected(caller, callee);
  // What a line brings at once when it comes back.
  delayMs = 400;
  for (const seekers of [
    [callee, callee],
    [caller, caller],
    [callee, caller, callee],
  ]) {
    const before = agreedPath(caller, callee);
    for (const { session } of seekers) {
      void session.restart();
      await new Promise((resolve) => setTimeout(resolve, 100));
    }
    await new Promise((resolve) => setTimeout(resolve, 2000));
    expect(agreedPath(caller, callee)).not.toEqual(before);
    await Promise.all([hears(caller), hears(callee)]);
  }
});

it('waits for an answer that is still on its way when both look for a path on a slow line', async () => {
  let isSlow = false;
  let passedMs = 0;
  const { caller, callee } = makeSides((action, from) => {
    if (!isSlow || action === 'transport-info') return 0;
    passedMs += 3_500;
    if (from === 'initiator') return 0;
    return action === 'transport-replace' ? 500 : 1_000;
  });
  await caller.session.initiate();
  await areConnected(caller, callee);
  const before = agreedPath(caller, callee);
  const now = performance.now.bind(performance);
  vi.spyOn(performance, 'now').mockImplementation(() => now() + passedMs);
  isSlow = true;
  const other = callee.session.restart();
  await vi.waitFor(() => expect(passedMs).toBeGreaterThan(0));
  await Promise.all([caller.session.restart(), other]);
  await vi.waitFor(() => expect(agreedPath(caller, callee)).not.toEqual(before), 10_000);
  await Promise.all([hears(caller), hears(callee)]);
});

it("makes way for the other side's attempt when nobody answers the own one", async () => {
  let isLost = false;
  const { caller, callee } = makeSides((_, from) => (isLost && from === 'initiator' ? null : 0));
  await caller.session.initiate();
  await areConnected(caller, callee);
  const before = agreedPath(caller, callee);
  const loseOffer = async () => {
    isLost = true;
    await caller.session.restart();
    isLost = false;
  };

  await loseOffer();
  await callee.session.restart();
  expect(agreedPath(caller, callee)).toEqual(before);
  const now = performance.now();
  vi.spyOn(performance, 'now').mockReturnValue(now + 7000);
  await callee.session.restart();
  await vi.waitFor(() => expect(agreedPath(caller, callee)).not.toEqual(before), 10_000);
  await Promise.all([hears(caller), hears(callee)]);
});

it("ends an own attempt that nobody acknowledges with the other side's", async () => {
  const { caller, callee } = makeSides((action, from) =>
    action === 'transport-replace' && from === 'responder' ? 60_000 : 0,
  );
  await caller.session.initiate();
  await areConnected(caller, callee);
  const attempt = callee.session.restart();
  await caller.session.restart();
  expect(await (await attempt).outcome).toBe('interrupted');
});

it('goes on as it was when a search for a new path finds no line', async () => {
  let isDown = false;
  const { caller, callee } = makeSides(() => {
    if (isDown) throw new Error('no line');
    return 0;
  });
  await caller.session.initiate();
  await areConnected(caller, callee);
  for (const { session } of [callee, caller]) {
    isDown = true;
    await expect(session.restart()).rejects.toThrow();
    isDown = false;
    await Promise.all([hears(caller), hears(callee)]);
  }
  await caller.session.restart();
  await Promise.all([hears(caller), hears(callee)]);
});

/** Each side's ufrag, which the other one has to know. */
function agreedPath(caller: Side, callee: Side) {
  const [own, their] = [caller, callee].map(({ session }) => {
    const { signalingState, localDescription, remoteDescription } = session.engine.pc;
    expect(signalingState).toBe('stable');
    const [local, remote] = [localDescription, remoteDescription];
    return [local, remote].map((description) => sdpIceCredentials(description?.sdp ?? '').ufrag);
  });
  expect(own).toEqual(their?.toReversed());
  return own;
}
