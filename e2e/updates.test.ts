/*
 * Takes an installed application through updates from a local server: a good one, one during a
 * call, and several that must be refused. The server starts before the build, because its port and
 * the publisher's public key are built into the application. `publish` signs a release and puts it
 * into `files`, which the server was started with and which all tests share, so their order
 * matters. `openInstalled` provides a stand-alone program file whose content shows in the end
 * whether anything was installed.
 */
import { createHash, generateKeyPairSync } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { signRelease } from '../scripts/sign-release.mjs';
import { startFileServer } from '../server/file-server.mjs';
import { startHousehold } from '../server/household.mjs';
import { endAll, LIMIT, launch, logInAsNew, makeHome } from './app';
import { buildApp } from './build';

const publisher = generateKeyPairSync('ed25519');
const build = mkdtempSync(join(tmpdir(), 'household-updated-'));
/** What the publisher's server has, by path. */
const files: Record<string, object> = {};
let server: Awaited<ReturnType<typeof startHousehold>>;
let feed: Awaited<ReturnType<typeof startFileServer>>;

beforeAll(async () => {
  server = await startHousehold();
  await Promise.all(['mama', 'papa'].map((user) => server.addAccount(user, 'secret')));
  await server.addContacts('mama', [{ jid: `papa@${server.domain}` }]);
  await server.addContacts('papa', [{ jid: `mama@${server.domain}` }]);
  const { cert, key } = server.certificate;
  feed = await startFileServer(files, { cert: readFileSync(cert), key: readFileSync(key) });
  // Only the public half goes into the build. The private one stays in this process, where
  // `publish` signs with it.
  const publicKey = publisher.publicKey.export({ format: 'der', type: 'spki' });
  buildApp(build, {
    VITE_UPDATE_HOST: `updates.household.test:${feed.port}`,
    VITE_UPDATE_KEY: publicKey.toString('base64'),
  });
  // The installer puts it there.
  mkdirSync(join(build, 'resources'));
  const settings = 'updaterCacheDirName: orvanta-updater\n';
  writeFileSync(join(build, 'resources', 'app-update.yml'), settings);
});

afterEach(endAll);

afterAll(async () => {
  await Promise.all([feed.stop(), server.stop()]);
  rmSync(build, { recursive: true, force: true });
});

/** `forge` changes what is said of the release after it was signed. */
function publish(version: string, program: string, forge = (text: string) => text): void {
  const name = `Orvanta-${version}.AppImage`;
  const sha512 = createHash('sha512').update(program).digest('base64');
  // `length` counts characters, which equals the number of bytes only for plain ASCII, so a
  // program given to `publish` should hold nothing else.
  const release = { version, files: [{ url: name, sha512, size: program.length }] };
  // The feed is YAML, which JSON is a part of.
  const text = forge(JSON.stringify(signRelease(release, publisher.privateKey)));
  // The running server holds this same object, so a new entry counts from the next request on,
  // without a restart.
  files['/desktop/latest-linux.yml'] = { text };
  files[`/desktop/${name}`] = { text: program };
}

/** The application as somebody has installed it, with its settings open. */
async function openInstalled(user: string) {
  const home = makeHome();
  const program = join(home, 'Orvanta.AppImage');
  // Any content will do, as long as it differs from what is published: the tests compare it to
  // tell whether the program was replaced.
  writeFileSync(program, 'old');
  const env = { APPIMAGE: program, XDG_CACHE_HOME: join(home, 'cache') };
  const app = launch({ home, build, flags: server.chromiumFlags, env });
  const page = await app.page();
  await logInAsNew(page, user, 'secret');
  await page
    .getByTitle(/Паспорт/)
    .first()
    .click();
  await page.getByRole('button', { name: 'Параметры' }).click();
  return { app, page, program };
}

const press = (page: Page, name: string) => page.getByRole('button', { name }).click();
const seeText = (page: Page, text: string) => page.getByText(text).first().waitFor(LIMIT);

it('finds a new version, downloads it when asked to, and starts it after the last writes', async () => {
  const { app, page, program } = await openInstalled('mama');
  // `files` is still empty here, so the server has no feed to give. This holds only while no test
  // before this one has published anything.
  await press(page, 'Проверить обновления');
  await seeText(page, 'Сервер обновлений отвечает ошибкой. Повторим сами через 1 мин');

  const started = join(app.home, 'started');
  // The outer shell script gets the path of `started` now, but `$APPIMAGE_EXIT_AFTER_INSTALL` is
  // resolved when the new program runs. The file thus proves the start and shows that the variable
  // was empty.
  const script = `#!/bin/sh\necho "exit after install: $APPIMAGE_EXIT_AFTER_INSTALL" > '${started}'\n`;
  publish('99.0.0', script);
  await press(page, 'Проверить обновления');
  await seeText(page, 'Есть версия 99.0.0');
  await press(page, 'Скачать');
  await page.getByRole('button', { name: 'Установить' }).waitFor();
  await page.evaluate(() => {
    ruredazidar.onAppFlush(async () => ruredazidar.logWrite('written at the end'));
  });
  // The download is complete, but the program must stay as it was until the installation is asked
  // for.
  expect(readFileSync(program, 'utf8')).toBe('old');

  await press(page, 'Установить');
  expect(await app.ended).toBe(0);
  await expect.poll(() => existsSync(started), LIMIT).toBe(true);
  expect(readFileSync(started, 'utf8')).toBe('exit after install: \n');
  expect(readFileSync(program, 'utf8')).toBe(script);
  // `s` lets `.*` run across lines, so this checks the order: the page's last write stands in the
  // log before the installation begins.
  expect(app.log()).toMatch(/written at the end.*\[updater\] Install:/s);
});

it('lets people finish their call first', async () => {
  publish('99.0.0', '#!/bin/sh\n');
  const { app, page, program } = await openInstalled('mama');
  const other = launch({ flags: server.chromiumFlags });
  const caller = await other.page();
  await logInAsNew(caller, 'papa', 'secret');
  // A call needs both ends, so neither side goes on before its own log shows the marker.
  for (const { waitForLog } of [app, other]) await waitForLog('MARKER|OMEMO_READY');
  await caller.locator('.chat-row', { hasText: 'mama' }).click();
  await press(caller, 'Позвонить');
  await press(page, 'Ответить');
  await press(page, 'В чат – звонок продолжается');
  await press(page, 'Скачать');
  await press(page, 'Установить');
  await seeText(page, 'Идёт звонок. Обновление подождёт.');
  expect(readFileSync(program, 'utf8')).toBe('old');
});

it('takes nothing that the publisher has not signed', async () => {
  const { app, page, program } = await openInstalled('papa');
  // The first forgery renames the field, so the release arrives without a signature. The second
  // keeps the signature but changes the version wherever it occurs, in the file's name too, so
  // that the signature no longer fits the content.
  const forgeries: [forge: (text: string) => string, answer: string][] = [
    [(text) => text.replace('"signature"', '"note"'), 'Обновление не подписано'],
    [(text) => text.replaceAll('99.0.0', '99.0.1'), 'Обновление подписано не издателем'],
  ];
  for (const [forge, answer] of forgeries) {
    publish('99.0.0', '#!/bin/sh\n', forge);
    await press(page, 'Проверить обновления');
    await seeText(page, answer);
  }
  publish('99.0.0', '#!/bin/sh\n');
  // The feed stays properly signed and only the program differs: 15 bytes in the place of 10, with
  // another digest. So the download itself has to be checked against the feed.
  files['/desktop/Orvanta-99.0.0.AppImage'] = { text: '#!/bin/sh\nevil\n' };
  await press(page, 'Проверить обновления');
  await press(page, 'Скачать');
  await seeText(page, 'Обновление пришло повреждённым. Повторим сами через');

  // Inside this test the name means the entry with the signed text, kept to be put back, and hides
  // the server of the same name.
  const feed = files['/desktop/latest-linux.yml'];
  files['/desktop/latest-linux.yml'] = { size: 2 ** 40, isUntold: true };
  await press(page, 'Проверить обновления');
  await seeText(page, 'Сервер обновлений отвечает ошибкой. Повторим сами через');
  // `publish` has set the entry above, so the empty object only satisfies the type. With the true
  // feed back, the next refusal can only concern the program.
  files['/desktop/latest-linux.yml'] = feed ?? {};
  files['/desktop/Orvanta-99.0.0.AppImage'] = { size: 2 ** 40, gapMs: 50 };
  await press(page, 'Проверить обновления');
  await seeText(page, 'Обновление пришло повреждённым. Повторим сами через');
  // Quitting comes before the last look at the file, so an installation on exit would show as
  // well.
  await app.quit();
  expect(readFileSync(program, 'utf8')).toBe('old');
});
