/*
 * Kills the application without warning and checks what its next start, or its history folder,
 * still holds. The first test delivers numbered messages in several rounds over one home and
 * compares the ids logged as received with those on disk. The second changes settings and a draft
 * through the interface, crashes, and looks for them in a new start. Both allow SAFE_AFTER_MS for
 * writing, so nothing younger than that is demanded at the moment of a crash.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { createHistory } from '../src/host/files/history';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

const ROUNDS = 3;
const MAMA = 'mama@household.test';
const PAPA = 'papa@household.test';
/** What happened longer ago than this has reached the disk, however busy the machine is. */
const SAFE_AFTER_MS = 3000;
const SLOWLY = { timeout: LIMIT.timeout };

let server: Awaited<ReturnType<typeof startServer>>;
beforeEach(async () => {
  server = await startServer(['mama']);
});
afterEach(endAll);

it('loses no message that was shown when it is killed again and again', async () => {
  const first = launch({ flags: server.chromiumFlags });
  const page = await first.page();
  await logInAsNew(page, 'mama', 'secret');
  await first.waitForLog('MARKER|OMEMO_READY');
  await first.quit();

  const { home } = first;
  const sent: string[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const app = launch({ home, flags: server.chromiumFlags });
    const online = () => app.log().match(/carbons enabled/g) ?? [];
    // The log may already hold this line from an earlier round, so the test waits for the number
    // of matches to change, not for a first match.
    const before = online().length;
    await expect.poll(online, LIMIT).not.toHaveLength(before);
    // Between 4 and 7 seconds from now. As messages count only when older than 3 seconds, at least
    // the first second of deliveries stays available for the check.
    const killAt = Date.now() + SAFE_AFTER_MS + 1000 + Math.random() * 3000;
    while (Date.now() < killAt) {
      // Numbers run on across rounds because sent is never emptied, so an id stands for one
      // message in the whole test.
      const id = `m${sent.length}`;
      sent.push(id);
      const from = `from="${PAPA}/phone" to="${MAMA}"`;
      await server.deliver(`<message type="chat" id="${id}" ${from}><body>${id}</body></message>`);
      await sleep(Math.random() * 60);
    }
    const killedAt = Date.now();
    await app.crash();
    // Takes time and id from the log lines of received messages. With a kill at 10.0 s, one logged
    // at 6.9 s must be on disk, while one from 7.5 s may be lost in this round. A time that cannot
    // be parsed becomes NaN and drops out.
    const shown = [...app.log().matchAll(/^(\S+) #\d+ \[INFO\] \[msg\] recv \{"id":"(m\d+)"/gm)]
      .filter(([, time]) => Date.parse(time ?? '') < killedAt - SAFE_AFTER_MS)
      .map(([, , id]) => id);
    // An empty list would satisfy arrayContaining whatever is stored, so the check below needs at
    // least one id.
    expect(shown.length).toBeGreaterThan(0);
    expect(await stored(home)).toEqual(expect.arrayContaining(shown));
  }

  launch({ home, flags: server.chromiumFlags });
  // Stricter than the rounds: after a last start every message sent must be there, once and in
  // order, including those that a crash cut off.
  await expect.poll(() => stored(home), LIMIT).toEqual(sent);
}, 600_000);

it('keeps what the user has chosen, deleted and begun to write', async () => {
  await server.addContacts('mama', [{ jid: PAPA }]);
  const app = launch({ flags: server.chromiumFlags });
  const page = await app.page();
  // Somebody muted the chat long ago.
  await page.evaluate((jid) => {
    const state = { byJid: { [jid]: { muteUntil: -1 } }, folders: [] };
    localStorage.setItem('ruredazidar-chat-prefs', JSON.stringify({ state }));
    location.reload();
  }, PAPA);
  await logInAsNew(page, 'mama', 'secret');
  await app.waitForLog('MARKER|OMEMO_READY');
  for (const body of ['один', 'два']) {
    const from = `from="${PAPA}/phone" to="${MAMA}"`;
    await server.deliver(
      `<message type="chat" id="${body}" ${from}><body>${body}</body></message>`,
    );
  }
  const chat = page.locator('.chat-row').filter({ hasText: 'два' });
  await chat.click(SLOWLY);
  const choose = async (...labels: string[]) => {
    // Matches either name, because the chat is renamed halfway through the choices.
    await page.locator('.chat-row', { hasText: /papa|Папуля/ }).click({ button: 'right' });
    for (const name of labels) await page.getByRole('menuitem', { name }).click();
    await page.getByRole('menu').waitFor({ state: 'detached' });
  };
  const answer = async (text: string) => {
    await page.locator('.prompt .text-field').fill(text);
    await page.keyboard.press('Enter');
  };
  await choose('Закрепить вверху');
  await choose('Включить звук');
  await choose('В папку…', 'Новая папка…');
  await answer('Семья');
  await choose('Переименовать');
  await answer('Папуля');
  await choose('Очистить историю');
  await page.getByRole('button', { name: 'Очистить' }).click();
  await page.getByLabel('Сообщение', { exact: true }).fill('Купи');
  await sleep(SAFE_AFTER_MS);
  await app.crash();

  const again = await launch({ home: app.home, flags: server.chromiumFlags }).page();
  const row = again.locator('.chat-row', { hasText: 'Папуля' });
  await row.getByLabel('Закреплён').waitFor(SLOWLY);
  expect(await row.getByLabel('Без звука').count()).toBe(0);
  await again.getByRole('tab', { name: 'Семья' }).click();
  await row.click();
  const draft = again.getByLabel('Сообщение', { exact: true });
  await expect.poll(() => draft.inputValue(), LIMIT).toBe('Купи');
  // Leaves time for cleared messages to come back from disk or server before the chat is declared
  // empty.
  await sleep(SAFE_AFTER_MS);
  expect(await again.locator('.msg-text').allInnerTexts()).toEqual([]);
});

async function stored(home: string): Promise<unknown[]> {
  // Reads the folder through the application's own history code, in the test's process. A chat
  // without an entry gives an empty list, which lets the polling above start early.
  const { handlers } = createHistory({ folder: join(home, 'RuredazIdar'), log: () => undefined });
  const { chats } = await handlers.historyGetAll(MAMA);
  return (chats[`${MAMA}|${PAPA}`] ?? []).map((message) => (message as { id: string }).id);
}
