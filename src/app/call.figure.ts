import { beforeAll, vi } from 'vitest';
import { figure, timed } from '../../bench/figure';
import { callMediaConstraints } from '../media/own/capture';
import { householdAccounts, startServer, type TestAccount } from '../session/testing';
import { callController, logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';
import { connect, connectPlainly, firstSound } from './testing/plain-call';

type Client = Pick<typeof import('./testing/client'), 'callController'>;

/** Of a camera in a call. */
const CAMERA_LIMIT = 1_000_000;
const SECONDS = 20;

/** Those of this page, the newest last. */
const connections: RTCPeerConnection[] = [];
let mama: TestAccount;
let caller: Client;

beforeAll(async () => {
  const Connection = RTCPeerConnection;
  vi.stubGlobal(
    'RTCPeerConnection',
    class extends Connection {
      constructor(options?: RTCConfiguration) {
        super(options);
        connections.push(this);
      }
    },
  );
  const accounts = await householdAccounts(await startServer());
  mama = accounts.mama;
  startClient();
  const { client } = await openClientFrame();
  await Promise.all([logIn(mama), client.logIn(accounts.papa)]);
  caller = client;
});

figure('call.answer', { value: answerCall, baseline: () => timed(connectPlainly) });
figure('call.picture', {
  unit: 'kbit/s',
  rounds: 3,
  value: showCamera,
  baseline: showCameraPlainly,
});

/** From the press on "answer" to the caller's first sound. */
async function answerCall(): Promise<number> {
  await ring();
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
  await hangUp();
  return passedMs;
}

/** In a talk that began without pictures. */
async function showCamera(): Promise<number> {
  await ring();
  const isTalking = changes((state) => state === 'active');
  void callController.acceptIncoming();
  await isTalking;
  await callController.video?.setCamera(true);
  const average = await bitrate(connections.at(-1));
  await hangUp();
  return average;
}

async function showCameraPlainly(): Promise<number> {
  const stream = await navigator.mediaDevices.getUserMedia(await callMediaConstraints(true));
  const { near, close } = await connect(stream);
  for (const sender of near.getSenders()) {
    if (sender.track?.kind !== 'video') continue;
    const parameters = sender.getParameters();
    for (const encoding of parameters.encodings) encoding.maxBitrate = CAMERA_LIMIT;
    await sender.setParameters(parameters);
  }
  const average = await bitrate(near);
  close();
  return average;
}

/**
 * What the browser believes that the line carries, on average over the first 20 s. Meanwhile all
 * processors are busy for a moment, as when a program starts.
 */
async function bitrate(connection: RTCPeerConnection | undefined): Promise<number> {
  let sum = 0;
  for (let second = 1; second <= SECONDS; second++) {
    if (second === SECONDS / 2) keepProcessorsBusy();
    await new Promise((resolve) => setTimeout(resolve, 1000));
    const report = (await connection?.getStats()) as ReadonlyMap<string, RTCOutboundRtpStreamStats>;
    const video = [...report.values()].find(
      ({ type, kind }) => type === 'outbound-rtp' && kind === 'video',
    );
    sum += (video?.targetBitrate ?? 0) / 1000;
  }
  return sum / SECONDS;
}

function keepProcessorsBusy(): void {
  const work = 'const end = performance.now() + 1500; while (performance.now() < end); close();';
  const url = URL.createObjectURL(new Blob([work]));
  for (let count = 0; count < navigator.hardwareConcurrency; count++) new Worker(url);
}

async function ring(): Promise<void> {
  const isRinging = changes((state) => state === 'ringing');
  await caller.callController.startOutgoing(mama.jid, ['audio']);
  await isRinging;
}

async function hangUp(): Promise<void> {
  const isOver = changes((state) => state === 'ended');
  await callController.hangup();
  await isOver;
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
