import { expect, it } from 'vitest';
import { explainFailure } from './decrypt-failure';
import { WorkerRefusal } from './worker-life';

it.each([
  { error: 'MessageCounterError: x', historyReplay: true, isSpent: true },
  { error: 'InvalidMessage: Bad MAC', historyReplay: true, isPreKey: true, isSpent: true },
  // These sessions are broken, and a message that nobody reads must not hide it.
  { error: 'MessageCounterError: x', isSpent: false },
  { error: 'InvalidMessage: Bad MAC', isPreKey: true, isSpent: false },
])('gives up only what the past has used up: $error, $historyReplay', ({ error, ...message }) => {
  const context = { isPreKey: false, historyReplay: false, ...message };
  expect(explainFailure(new WorkerRefusal(error), context).isSpent).toBe(message.isSpent);
});
