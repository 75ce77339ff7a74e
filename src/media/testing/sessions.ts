import { expect, vi } from 'vitest';
import { type XmlElement, xml } from '../../chats/stanza';
import type { JingleRole } from '../jingle/directions';
import { Picture } from '../jingle/picture';
import { JingleSession } from '../jingle/session';
import { digestCallStats } from '../peer/call-stats';
import { measureAmplitude } from '../peer/level';

/** One side of a connection within this page. */
export interface Side {
  session: JingleSession;
  picture: Picture;
}

/** How many milliseconds an action takes; null loses it, though its sender believes it there. */
export type Road = (action: string, from: JingleRole) => number | null;

const LIMIT = { timeout: 10_000 };

const ends: (() => void)[] = [];

export function endSessions(): void {
  for (const end of ends.splice(0)) end();
}

/** Two sessions with a tone each. Each hands its actions to the other one, as the network would. */
export function makeSides(road: Road = () => 0): { caller: Side; callee: Side } {
  const sides = { initiator: makeSide('initiator'), responder: makeSide('responder') };
  return { caller: sides.initiator, callee: sides.responder };

  function makeSide(role: JingleRole): Side {
    const session = new JingleSession({
      iceServers: [],
      role,
      async send(action, children) {
        const delayMs = road(action, role);
        const jingle = xml('jingle', { xmlns: 'urn:xmpp:jingle:1', action }, ...children);
        const other = sides[role === 'initiator' ? 'responder' : 'initiator'];
        if (delayMs === null) return;
        // Two timers without a delay may end in either order, and a line keeps it.
        if (delayMs > 0) await new Promise((resolve) => setTimeout(resolve, delayMs));
        take(other, action, jingle).catch((error) => {
          if (!other.session.engine.isClosed) throw error;
        });
      },
    });
    session.engine.pc.addTrack(makeTone());
    ends.push(() => session.engine.close());
    return { session, picture: new Picture(session) };
  }
}

async function take({ session, picture }: Side, action: string, jingle: XmlElement) {
  switch (action) {
    case 'session-initiate':
      return session.answer(jingle);
    case 'session-accept':
      return session.takeAnswer(jingle);
    case 'transport-replace':
      return session.takeRestart(jingle);
    case 'transport-accept':
      return session.takeRestartAnswer(jingle);
    case 'transport-info':
      return session.takeCandidates(jingle);
    case 'content-add':
      return picture.takeContentAdd(jingle);
    case 'content-modify':
      return void picture.takeModification(jingle);
    default:
      return picture.takeContentAnswer(jingle);
  }
}

export async function areConnected(...sides: Side[]): Promise<void> {
  for (const { session } of sides) {
    await vi.waitFor(() => expect(session.engine.pc.connectionState).toBe('connected'), LIMIT);
  }
}

/** The other side's tone arrives at the ear, and not only in the browser's figures. */
export async function hears({ session }: Side): Promise<void> {
  const { remoteStream } = session.engine;
  // Browsers decode only what somebody listens to.
  void Object.assign(new Audio(), { srcObject: remoteStream }).play();
  const { read, stop } = measureAmplitude(remoteStream);
  await vi.waitFor(() => expect(read()).toBeGreaterThan(0.1), LIMIT).finally(stop);
}

export async function sees({ session }: Side): Promise<void> {
  await vi.waitFor(async () => {
    const { videoFramesRecv = 0 } = digestCallStats((await session.engine.readStats()) ?? []);
    expect(videoFramesRecv).toBeGreaterThan(2);
  }, LIMIT);
}

export function makeTone(): MediaStreamTrack {
  const context = new AudioContext();
  const tone = context.createOscillator();
  const { stream } = tone.connect(
    context.createMediaStreamDestination(),
  ) as MediaStreamAudioDestinationNode;
  tone.start();
  ends.push(() => void context.close());
  return onlyTrack(stream);
}

export function paint(): MediaStreamTrack {
  const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 64 });
  const brush = canvas.getContext('2d');
  const timer = setInterval(() => {
    if (brush) brush.fillStyle = `hsl(${Math.random() * 360} 80% 50%)`;
    brush?.fillRect(0, 0, 64, 64);
  }, 50);
  const track = onlyTrack(canvas.captureStream(20));
  ends.push(() => {
    clearInterval(timer);
    track.stop();
  });
  return track;
}

function onlyTrack(stream: MediaStream): MediaStreamTrack {
  const [track] = stream.getTracks();
  if (!track) throw new Error('no track');
  return track;
}
