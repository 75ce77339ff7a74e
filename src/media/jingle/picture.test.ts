import { afterEach, expect, it } from 'vitest';
import { areConnected, endSessions, makeSides, paint, sees } from '../testing/sessions';

afterEach(endSessions);

it('is shown by whoever wants to, also by both at once', async () => {
  for (const seekers of ['caller', 'callee', 'both']) {
    const { caller, callee } = makeSides();
    await caller.session.initiate();
    await areConnected(caller, callee);
    const shown = [];
    if (seekers !== 'callee') shown.push(caller.picture.show(paint()));
    if (seekers !== 'caller') shown.push(callee.picture.show(paint()));
    await Promise.all(shown);
    if (seekers !== 'callee') await sees(callee);
    if (seekers !== 'caller') await sees(caller);
  }
});

it('gets its room after a refusal, and keeps it while a new path is looked for', async () => {
  const { caller, callee } = makeSides();
  await caller.session.initiate();
  await areConnected(caller, callee);
  const { takeContentAdd } = callee.picture;
  callee.picture.takeContentAdd = () => callee.session.options.send('content-reject', []);
  await expect(caller.picture.show(paint())).rejects.toThrow();
  callee.picture.takeContentAdd = takeContentAdd;

  // The question is asked again when something more urgent has come first.
  const shown = callee.picture.show(paint());
  await Promise.all([caller.session.restart(), shown, caller.picture.show(paint())]);
  await Promise.all([sees(caller), sees(callee)]);
  await callee.session.restart();
  await sees(caller);
});
