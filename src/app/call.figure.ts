import { beforeAll } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import { callController, logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

type Client = Pick<typeof import('./testing/client'), 'callController'>;

let mama: TestAccount;
let caller: Client;

beforeAll(async () => {
  const accounts = await householdAccounts(await startServer());
  mama = accounts.mama;
  startClient();
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(accounts.papa)]);
  caller = client;
});

figure('call.answer', { value: answerCall, baseline: () => timed(connectPlainly) });

/** From the press on "answer" to the caller's first sound. */
async function answerCall(): Promise<number> {
  const isRinging = changes((state) => state === 'ringing');
  await caller.callController.startOutgoing(mama.jid, ['audio']);
  await isRinging;
  const isHeard = new Promise<void>((resolve) => {
    const stop = callController.on((event) => {
      if (event.type !== 'remote-stream') return;
      stop();
      void firstSound(event.stream).then(resolve);
    });
  });
  const passedMs = await timed(async () => {
    void callController.acceptIncoming();
    await isHeard;
  });
  const isOver = changes((state) => state === 'ended');
  await callController.hangup();
  await isOver;
  return passedMs;
}

/** Two connections in one page that need nobody between them. */
async function connectPlainly(): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const [near, far] = [new RTCPeerConnection(), new RTCPeerConnection()];
  const isHeard = new Promise<void>((resolve) => {
    far.ontrack = ({ track }) => void firstSound(new MediaStream([track])).then(resolve);
  });
  for (const track of stream.getTracks()) near.addTrack(track, stream);
  await describe(near);
  await far.setRemoteDescription(near.localDescription as RTCSessionDescription);
  await describe(far);
  await near.setRemoteDescription(far.localDescription as RTCSessionDescription);
  await isHeard;
  near.close();
  far.close();
  for (const track of stream.getTracks()) track.stop();
}

async function describe(connection: RTCPeerConnection): Promise<void> {
  await connection.setLocalDescription();
  while (connection.iceGatheringState !== 'complete') {
    await new Promise((resolve) => {
      connection.onicegatheringstatechange = resolve;
    });
  }
}

async function firstSound(stream: MediaStream): Promise<void> {
  const [track] = stream.getAudioTracks();
  if (track?.muted) await new Promise((resolve) => track.addEventListener('unmute', resolve));
}

function changes(isWanted: (state: string) => boolean): Promise<void> {
  return new Promise((resolve) => {
    const stop = callController.on((event) => {
      if (event.type !== 'state' || !isWanted(event.session.state)) return;
      stop();
      resolve();
    });
  });
}
