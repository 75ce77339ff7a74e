import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { destroyCabinAsHead, unlockSpaceHead, useSpaceHead } from '../cabins/directory/space-head';
import { bareJid } from '../common/jid';
import { useQuestion } from '../kit/question';
import { Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { householdAccounts, startServer } from '../session/testing';
import { cabinDirectory, knownCabins, leave, logIn, startClient } from './testing/client';
import { openClientFrame } from './testing/frame';

const LIMIT = { timeout: 40_000, interval: 50 };
const PASSWORD = 'семь слонов и один кит';

beforeEach(startClient);
afterEach(leave);

it('lets the head of the space delete a cabin of somebody else, and forgets the password', async () => {
  const server = await startServer({ masterPassword: PASSWORD });
  const { mama, papa, stranger } = await householdAccounts(server);
  const { client: papas, remove } = await openClientFrame();
  await Promise.all([logIn(mama), papas.logIn(papa)]);
  const room = await papas.cabinDirectory.create('Гараж', { pin: '1234', see: [mama.jid] });
  if (!room) throw new Error('no cabin');
  await vi.waitFor(() => expect(knownCabins()).toEqual([room]), LIMIT);

  const codeOf = (work: Promise<unknown>) =>
    work.then(
      () => null,
      (error) => (error instanceof Failure ? error.code : error),
    );
  expect(await codeOf(cabinDirectory.remove(room))).toBe('cabin_not_yours');
  expect(await codeOf(unlockSpaceHead(' одиннадцать '))).toBe('head_password_short');
  expect(await codeOf(unlockSpaceHead('семь слонов и два кита'))).toBe('head_password_wrong');
  expect(await codeOf(destroyCabinAsHead(room))).toBe('head_locked');
  await unlockSpaceHead(` ${PASSWORD} `);
  expect(await codeOf(destroyCabinAsHead(bareJid('music-1@groups.elsewhere.test')))).toBe(
    'cabin_elsewhere',
  );
  const gone = bareJid(`music-gone@groups.${server.domain}`);
  expect(await codeOf(destroyCabinAsHead(gone))).toBe('cabin_gone');

  const removed = cabinDirectory.remove(room);
  await vi.waitFor(() => expect(useQuestion.getState().question).not.toBeNull(), LIMIT);
  useQuestion.getState().question?.answer(true);
  expect(await removed).toBe(true);
  expect(document.body.textContent).toContain('Каюта удалена');
  expect(document.body.textContent).not.toContain('Каюту «Гараж» удалили');
  await vi.waitFor(() => expect(papas.knownCabins()).toEqual([]), LIMIT);

  await leave();
  await logIn(stranger);
  expect(useSpaceHead.getState().isActive).toBe(false);
  expect(await codeOf(destroyCabinAsHead(gone))).toBe('head_locked');
  expect(`${appLog.getText()} ${JSON.stringify(localStorage)}`).not.toContain(PASSWORD);
  remove();
});
