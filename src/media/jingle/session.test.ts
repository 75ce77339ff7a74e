import { afterEach, expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../../chats/stanza';
import { digestCallStats } from '../peer/call-stats';
import { sdpIceCredentials } from './credentials';
import type { JingleRole } from './directions';
import { JingleSession } from './session';

const open = new Set<JingleSession | AudioContext>();
const pictures: (() => void)[] = [];

afterEach(() => {
  for (const thing of open) 'engine' in thing ? thing.engine.close() : void thing.close();
  open.clear();
  for (const end of pictures.splice(0)) end();
});

it('connects two devices by what each tells the other, and carries sound both ways', async () => {
  const { caller, callee } = makeSessions();
  await caller.initiate();

  for (const { engine } of [caller, callee]) {
    // Browsers decode only what somebody listens to.
    const player = Object.assign(new Audio(), { srcObject: engine.remoteStream });
    void player.play();
    await vi.waitFor(() => expect(engine.pc.connectionState).toBe('connected'), 10_000);
    await vi.waitFor(async () => {
      const inbound = (await engine.readStats())?.find(({ type }) => type === 'inbound-rtp');
      expect(inbound).toMatchObject({ audioLevel: expect.toSatisfy((level) => level > 0.01) });
    }, 10_000);
  }
});

it('keeps addresses that come before the offer', async () => {
  const { caller, callee } = makeSessions({ delayed: 'session-initiate' });
  await caller.initiate();
  await vi.waitFor(() => expect(callee.engine.pc.connectionState).toBe('connected'), 10_000);
});

it('tries no more addresses than a device can have', async () => {
  const { caller, callee } = makeSessions();
  await caller.initiate();
  await vi.waitFor(() => expect(callee.engine.pc.connectionState).toBe('connected'), 10_000);
  const { ufrag } = sdpIceCredentials(caller.engine.pc.localDescription?.sdp ?? '');
  const candidates = Array.from({ length: 600 }, (_, index) => {
    const place = { ip: '127.0.0.9', port: `${2000 + index}`, type: 'host' };
    return xml('candidate', {
      ...{ component: '1', foundation: `${index}`, protocol: 'udp', priority: '9' },
      ...place,
    });
  });
  const transport = xml('transport', { xmlns: NS.JINGLE_ICE_UDP, ufrag }, ...candidates);
  callee.takeCandidates(xml('jingle', null, xml('content', { name: '0' }, transport)));
  await new Promise((resolve) => setTimeout(resolve, 500));
  const stats = await callee.engine.readStats();
  const tried = stats?.filter(({ type }) => type === 'remote-candidate').length;
  expect(tried).toBeGreaterThan(100);
  expect(tried).toBeLessThanOrEqual(200);
});

it('finds a new way without an end of the sound, whoever looks for it, and when both do', async () => {
  const { caller, callee } = makeSessions();
  await caller.initiate();
  const isConnected = ({ engine }: JingleSession) =>
    vi.waitFor(() => expect(engine.pc.connectionState).toBe('connected'), 10_000);
  await Promise.all([isConnected(caller), isConnected(callee)]);

  for (const seekers of [[callee], [caller], [callee], [caller, callee], [caller]]) {
    const before = await Promise.all([caller, callee].map(facts));
    await Promise.all(seekers.map((session) => session.restart()));
    await vi.waitFor(async () => {
      const now = await Promise.all([caller, callee].map(facts));
      for (const [index, { ufrag, packets, state }] of now.entries()) {
        expect(state).toBe('stable connected');
        expect(ufrag).not.toBe(before[index]?.ufrag);
        expect(packets).toBeGreaterThan((before[index]?.packets ?? 0) + 50);
      }
    }, 10_000);
  }
});

it('makes room for pictures where none was left, also when both want it or it was refused', async () => {
  const { caller, callee } = makeSessions({ refused: 'content-add' });
  await caller.initiate();
  await vi.waitFor(() => expect(callee.engine.pc.connectionState).toBe('connected'), 10_000);
  await expect(caller.showVideo(paint())).rejects.toThrow();
  // A restart in between, and then the other side's own wish.
  await caller.restart();
  await vi.waitFor(() => expect(caller.engine.pc.signalingState).toBe('stable'));
  await Promise.all([caller.showVideo(paint()), callee.showVideo(paint())]);
  await Promise.all([isSeen(caller), isSeen(callee)]);
  await callee.restart();
  await isSeen(caller);
});

function isSeen({ engine }: JingleSession) {
  return vi.waitFor(async () => {
    const { videoFramesRecv = 0 } = digestCallStats((await engine.readStats()) ?? []);
    expect(videoFramesRecv).toBeGreaterThan(2);
  }, 10_000);
}

function paint(): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
  const brush = canvas.getContext('2d');
  const timer = setInterval(() => {
    if (brush) brush.fillStyle = `hsl(${Math.random() * 360} 80% 50%)`;
    brush?.fillRect(0, 0, 64, 64);
  }, 50);
  const [track] = canvas.captureStream(20).getVideoTracks();
  if (!track) throw new Error('no picture');
  pictures.push(() => {
    clearInterval(timer);
    track.stop();
  });
  return track;
}

it('makes room for a picture that only the callee wants', async () => {
  const { caller, callee } = makeSessions();
  await caller.initiate();
  await vi.waitFor(() => expect(callee.engine.pc.connectionState).toBe('connected'), 10_000);
  await callee.showVideo(paint());
  await isSeen(caller);
});

async function facts({ engine }: JingleSession) {
  const { pc } = engine;
  const { audioPacketsRecv } = digestCallStats((await engine.readStats()) ?? []);
  return {
    state: `${pc.signalingState} ${pc.connectionState}`,
    ufrag: /ice-ufrag:(\S+)/.exec(pc.remoteDescription?.sdp ?? '')?.[1],
    packets: audioPacketsRecv ?? 0,
  };
}

/** Each hands its actions to the other one, as the network would. */
function makeSessions({ delayed, refused }: { delayed?: string; refused?: string } = {}) {
  let isRefusing = refused !== undefined;
  const caller = makeSession('initiator', async (action, jingle) => {
    if (action === delayed) setTimeout(() => void callee.answer(jingle), 500);
    else if (action === 'session-initiate') void callee.answer(jingle);
    else if (action === refused && isRefusing) {
      isRefusing = false;
      caller.takeContentAnswer(xml('jingle', { action: 'content-reject' }));
    } else await route(callee, action, jingle);
  });
  const callee = makeSession('responder', async (action, jingle) => {
    if (action === 'session-accept') void caller.takeAnswer(jingle);
    else await route(caller, action, jingle);
  });
  return { caller, callee };
}

async function route(session: JingleSession, action: string, jingle: XmlElement) {
  if (action === 'transport-replace') void session.takeRestart(jingle);
  else if (action === 'transport-accept') void session.takeRestartAnswer(jingle);
  else if (action === 'content-add') void session.takeContentAdd(jingle);
  else if (action === 'content-modify') session.takeModification(jingle);
  else if (action.startsWith('content-')) session.takeContentAnswer(jingle);
  else session.takeCandidates(jingle);
}

function makeSession(
  role: JingleRole,
  send: (action: string, jingle: XmlElement) => Promise<void>,
): JingleSession {
  const session = new JingleSession({
    iceServers: [],
    role,
    send: (action, children) => {
      // As text, because that is all that arrives.
      const jingle = xml('jingle', { xmlns: 'urn:xmpp:jingle:1', action }, ...children);
      return send(action, jingle);
    },
  });
  const context = new AudioContext();
  const tone = context.createOscillator();
  const { stream } = tone.connect(
    context.createMediaStreamDestination(),
  ) as MediaStreamAudioDestinationNode;
  tone.start();
  for (const track of stream.getTracks()) session.engine.pc.addTrack(track, stream);
  open.add(session).add(context);
  return session;
}
