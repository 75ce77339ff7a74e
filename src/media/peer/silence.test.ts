import { afterEach, expect, it, vi } from 'vitest';
import { areConnected, endSessions, hears, makeSides } from '../testing/sessions';
import { watchSilence } from './silence';

afterEach(endSessions);

const pass = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

it('tells once when a voice breaks off, and nothing of somebody who only says nothing', async () => {
  const { caller, callee } = makeSides();
  await caller.session.initiate();
  await areConnected(caller, callee);
  await hears(callee);
  const tell = vi.fn();
  watchSilence(callee.session.engine, new AbortController().signal, tell);
  const [sender] = caller.session.engine.pc.getSenders();
  if (sender?.track) sender.track.enabled = false;
  await pass(2_000);
  expect(tell).not.toHaveBeenCalled();
  await sender?.replaceTrack(null);
  await pass(2_500);
  expect(tell).toHaveBeenCalledOnce();
});
