/*
 * Checks how MediaEngine swaps tracks and tunes its senders. The first test runs a call between
 * two sides whose sessions afterEach ends; the second uses an engine by itself and closes it at
 * the end.
 */
import { afterEach, expect, it } from 'vitest';
import { areConnected, endSessions, hears, makeSides, makeTone, paint } from '../testing/sessions';
import { MediaEngine, type SenderLimits } from './engine';

afterEach(endSessions);

it('lets somebody be heard who has only listened, unless there is no room for a voice', async () => {
  const { caller, callee } = makeSides();
  const { engine } = caller.session;
  // Taking the track away counts as success as long as there is an audio section.
  expect(await engine.replaceAudio(null)).toBe(true);
  await caller.session.initiate();
  await areConnected(caller, callee);
  expect(await engine.replaceAudio(makeTone())).toBe(true);
  await hears(callee);
  expect(await engine.replaceVideo(paint())).toBe(false);
});

it('limits what is sent, and lifts each limit again', async () => {
  let limits: SenderLimits = { priority: 'low', maxBitrate: 9e5, maxFramerate: 5 };
  // The closure reads the variable anew on each tuning, so assigning limits below is enough.
  const engine = new MediaEngine({ iceServers: [], limits: () => limits });
  const { sender } = engine.pc.addTransceiver(paint());
  const tuned = async () => {
    await engine.tuneSenders();
    return sender.getParameters().encodings[0];
  };
  expect(await tuned()).toMatchObject(limits);
  limits = { priority: 'high', scaleResolutionDownBy: 2 };
  const now = await tuned();
  expect(now).toMatchObject(limits);
  // toMatchObject ignores extra keys, so limits left over from the first round need a check of
  // their own.
  expect([now?.maxBitrate, now?.maxFramerate]).toEqual([undefined, undefined]);
  engine.close();
});
