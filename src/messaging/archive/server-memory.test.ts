/*
 * Checks how long a server keeps what was sent through it. Each run sends one text to a person and
 * one to a room, uploads a file, and looks for all three before and after the server's clean-up.
 * The connection must be up before the room is joined, and the archive queries go over it too.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { newStanzaId, xml } from '../../chats/stanza';
import { bareJid } from '../../common/jid';
import { useSettings } from '../../platform/settings';
import { connectXmpp, disconnectXmpp } from '../../session/connection';
import { sessionGuard } from '../../session/guard';
import { sessionPlan } from '../../session/plan';
import { requireXmpp } from '../../session/runtime';
import { householdAccounts, startServer } from '../../session/testing';
import { uploadFile } from '../files/upload';
import { joinMuc } from '../rooms/join';
import { handleMucPresence } from '../rooms/presence';
import { queryArchive, takeArchiveResult } from './archive-query';

beforeEach(() => {
  // Replaces both handler lists, so archive results reach the waiting queries and room presence
  // reaches the join.
  Object.assign(sessionPlan, { presence: [handleMucPresence], message: [takeArchiveResult] });
});
afterEach(disconnectXmpp);

it.each([
  ['keeps everything for years', { isFrugal: false, days: 3 * 365, isKept: true }],
  ['forgets after a week, as most servers do', { isFrugal: true, days: 8, isKept: false }],
])('%s', async (_does, { isFrugal, days, isKept }) => {
  const server = await startServer({ isFrugal });
  const { mama, papa } = await householdAccounts(server);
  const people = [mama, papa].map(({ user }) => ({ user, name: user }));
  const room = bareJid(await server.addCircle('Семья', people));
  useSettings.setState({ xmppWsUrl: mama.wsUrl });
  await connectXmpp(mama);
  await joinMuc(room);
  const { getUrl } = await uploadFile(new Blob(['Рецепт']), 'recipe.txt', 'text/plain');
  for (const [to, type] of [
    [papa.jid, 'chat'],
    [room, 'groupchat'],
  ]) {
    const body = xml('body', null, 'Пирог готов');
    await requireXmpp().send(xml('message', { to, type, id: newStanzaId('m') }, body));
  }
  const isThere = async () => {
    const pages = [{ with: papa.jid }, { room }].map((archive) =>
      queryArchive({ ...archive, max: 10 }, sessionGuard()),
    );
    // An empty page gives the string 'undefined', which lacks the text and so counts as gone.
    const texts = (await Promise.all(pages)).map(({ items }) => String(items.at(-1)?.message));
    const { ok } = await fetch(getUrl);
    return [...texts.map((text) => text.includes('Пирог готов')), ok];
  };
  // Without this check, a text that never arrived would pass for a forgotten one after 8 days.
  expect(await isThere()).toEqual([true, true, true]);
  await server.cleanUpAfter(days);
  // Asks again until all three answers agree.
  await expect.poll(isThere).toEqual([isKept, isKept, isKept]);
});
