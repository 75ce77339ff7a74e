/*
 * Holds the wordings for a poor server against each other: what the self-check says, what a failed
 * action says, and what the hint in a chat says. A test logs in to a server started without
 * certain modules, takes the self-check's lines about it and expects the same sentences elsewhere.
 * The client is started once for both tests, and the session is left after each, so the next test
 * can connect to another server.
 */
import { createRoot } from 'react-dom/client';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { uploadFile } from '../messaging/files/upload';
import { resolveBackupGate, useBackupGate } from '../omemo/backup-gate';
import { errorText } from '../platform/failure';
import { useSettings } from '../platform/settings';
import { runSelfCheck } from '../services/self-check/self-check';
import { connectXmpp } from '../session/connection';
import { useAppStatus } from '../session/status/store';
import { householdAccounts, startServer } from '../session/testing';
import { MissingPart } from '../ui/messages/MissingPart';
import { createMucRoom, leave, startClient } from './testing/client';

beforeAll(startClient);
afterEach(leave);

/** Logs in where the server lacks these modules; gives what the self-check says of it. */
async function check(without: string[]): Promise<string[]> {
  const { mama } = await householdAccounts(await startServer({ without }));
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
  // The gate is answered only once it is set, and the self-check runs after that.
  await expect.poll(() => useBackupGate.getState().gate).not.toBeNull();
  resolveBackupGate('new');
  const lines = (await runSelfCheck()).filter(({ name }) => name === 'Сервер');
  return lines.map(({ level, detail }) => `${level}: ${detail}`);
}

async function wordsInChat(isRoom: boolean): Promise<string> {
  const box = document.body.appendChild(document.createElement('div'));
  const root = createRoot(box);
  root.render(<MissingPart isRoom={isRoom} />);
  // React does not draw within the call of render, so the text is awaited. It is read before the
  // unmount, which empties the box.
  await expect.poll(() => box.textContent).not.toBe('');
  const { textContent } = box;
  root.unmount();
  return textContent;
}

it('says the same of a poor server in the self-check and where it hurts', async () => {
  const pep = ['pep', 'bookmarks', 'vcard_legacy'];
  const lines = await check(['mam', 'carbons', 'muc', 'http_file_share', ...pep]);
  const file = new Blob(['Рецепт']);
  // Both failures are caught and turned into their words. An action that succeeded would leave its
  // result here instead, and the last comparison would fail.
  const hurt = await Promise.all([
    uploadFile(file, 'recipe.txt', '').catch(errorText),
    createMucRoom('Дача').catch(errorText),
  ]);
  await expect.poll(() => useAppStatus.getState().keysProblem).toContain('PEP');
  hurt.push(useAppStatus.getState().keysProblem ?? '');
  const inChat = await wordsInChat(false);
  // Seven modules are lacking, but five lines are expected.
  expect(lines).toHaveLength(5);
  // The hint carries no level, so the prefix is cut off before the search.
  expect(lines.filter((line) => inChat.includes(line.replace('warn: ', '')))).toHaveLength(2);
  expect(lines).toEqual(expect.arrayContaining(hurt.map((words) => `warn: ${words}`)));
});

it('knows that only the texts of groups are lost', async () => {
  const words = await check(['muc_mam']);
  expect(words).toEqual([`warn: ${await wordsInChat(true)}`]);
  expect(words[0]).toContain('muc_mam');
});
