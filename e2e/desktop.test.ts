/*
 * Checks what passes between the page, its host and the desktop: links, folders, notifications,
 * clipboard, remote input and screen capture. makeDesktop puts small scripts in front of the real
 * programs, and their notes show what the system was asked to do. The tests then call the bridge
 * from inside the page and compare its answers with those notes, the log or the list of open
 * pages. Each test launches its own application.
 */
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, it } from 'vitest';
import { pretendWindows } from '../src/host/windows/stand-in';
import { endAll, LIMIT, launch, makeHome } from './app';

afterEach(endAll);

/** Programs of the desktop that only note what they are asked to do. */
function makeDesktop() {
  const home = makeHome();
  const programs = join(home, 'programs');
  const notes = join(home, 'notes');
  mkdirSync(programs);
  // Exists from the start so that notes() can be read before any program has run; it then gives a
  // list with one empty string.
  writeFileSync(notes, '');
  const add = (name: string, answer: string) => {
    // Each call appends its arguments as one line, then runs the given answer, which decides the
    // output and exit code. Adding a name again overwrites the script, so a test can change a
    // program's behaviour while the application runs.
    const script = `#!/bin/sh\nprintf '%s\\n' "$*" >> '${notes}'\n${answer}\n`;
    writeFileSync(join(programs, name), script);
    chmodSync(join(programs, name), 0o755);
  };
  add('xdg-open', 'exit 0');
  // The user clicks every notification.
  add('notify-send', 'echo default');
  // The folder comes first, so its scripts are found before the system's programs of the same
  // name, while everything else is still reachable through the old PATH.
  const env = { PATH: `${programs}:${process.env.PATH}` };
  return { home, env, add, notes: () => readFileSync(notes, 'utf8').trim().split('\n') };
}

it('hands links to the system and keeps the page where it is', async () => {
  const { home, env, notes } = makeDesktop();
  const app = launch({ home, env });
  const page = await app.page();
  const address = page.url();
  await page.evaluate(() => {
    const follow = (href: string, target = '') => {
      const link = Object.assign(document.createElement('a'), { href, target });
      document.body.append(link);
      link.click();
    };
    window.open('https://example.com/opened');
    follow('https://example.com/followed');
    follow('https://example.com/new-window', '_blank');
    follow('mailto:mama@household.test');
    follow('file:///etc/passwd');
    window.open('ftp://example.com/');
  });
  await expect
    .poll(() => notes().sort(), LIMIT)
    .toEqual([
      'https://example.com/followed',
      'https://example.com/new-window',
      'https://example.com/opened',
      'mailto:mama@household.test',
    ]);
  await app.waitForLog('openExternal blocked scheme=file');
  await app.waitForLog('openExternal blocked scheme=ftp');
  // Six attempts, four handed over and two blocked, yet the page has neither moved nor gained a
  // second window.
  expect(page.url()).toBe(address);
  expect(page.context().pages()).toHaveLength(1);
});

it('shows the folders of profile and logs, and fails where the system does', async () => {
  const { home, env, add, notes } = makeDesktop();
  const page = await launch({ home, env }).page();
  const open = () =>
    page.evaluate(async () => {
      const { profileOpenFolder, logOpenFolder } = ruredazidar;
      const opened = await Promise.allSettled([profileOpenFolder(), logOpenFolder()]);
      return opened.map(({ status }) => status);
    });
  expect(await open()).toEqual(['fulfilled', 'fulfilled']);
  expect(notes().sort()).toEqual([
    join(home, 'Documents', 'RuredazIdar'),
    join(home, 'RuredazIdar', 'logs'),
  ]);
  // The same program now ends with code 3, and both promises must reject instead of hiding the
  // failure from the page.
  add('xdg-open', 'exit 3');
  expect(await open()).toEqual(['rejected', 'rejected']);
});

it('keeps the remote desktop window on its page and away from the bridge', async () => {
  const { home, env, notes } = makeDesktop();
  const page = await launch({ home, env }).page();
  const [link] = await Promise.all([
    page.waitForEvent('popup'),
    page.evaluate(() => {
      window.open('about:blank', 'orvanta-link');
    }),
  ]);
  // From inside the new window, tries to move it elsewhere and to open one more, and reports
  // whether the bridge can be seen there. The checks below expect no bridge, two pages in all, an
  // unchanged address and no call to the desktop.
  const hasBridge = await link.evaluate(() => {
    location.href = 'https://example.com/elsewhere';
    window.open('https://example.com/another');
    return 'ruredazidar' in globalThis;
  });
  expect(hasBridge).toBe(false);
  await expect.poll(() => page.context().pages(), LIMIT).toHaveLength(2);
  expect(link.url()).toBe('about:blank');
  expect(notes()).toEqual(['']);
});

it('lets go of the keys of this computer when the page starts again, and at the end', async () => {
  const home = makeHome();
  const orders = join(home, 'orders');
  const shell = join(import.meta.dirname, '../src/host/link/shell.fixture.mjs');
  const env = { ...pretendWindows(home, shell), LINK_ORDERS: orders };
  const app = launch({ home, env });
  const page = await app.page();
  const { bounds, answers } = await page.evaluate(async () => {
    // Takes the second screen, whose left edge is at -1920, so that negative coordinates are
    // covered too.
    const [, screen] = await ruredazidar.linkScreens();
    const { x = 0, y = 0 } = screen?.bounds ?? {};
    const answers = [
      await ruredazidar.linkUseScreen(String(screen?.id)),
      await ruredazidar.linkArm(true),
      await ruredazidar.linkInput({ op: 'click', x: x + 10, y: y + 10, b: 1 }),
      await ruredazidar.linkInput({ op: 'key', vk: 162, down: true }),
    ];
    window.open('about:blank', 'orvanta-link');
    return { bounds: screen?.bounds, answers };
  });
  expect(bounds).toEqual({ x: -1920, y: 0, width: 1920, height: 1080 });
  expect(answers).toEqual([true, true, true, true]);
  await expect.poll(() => page.context().pages(), LIMIT).toHaveLength(2);

  // Nobody releases key 162 before this reload, so its release has to come from the host.
  await page.reload();
  // Leaves out the first line and the empty piece after the last line break. The page clicked at
  // -1920 + 10 = -1910 and 10; the orders hold both multiplied by 1.5, so -2865 and 15. It asked
  // only for the first two orders: the other two must follow without a request, the last one
  // lifting key 162.
  await expect
    .poll(() => readFileSync(orders, 'utf8').split('\n').slice(1, -1), LIMIT)
    .toEqual([
      '{"op":"click","x":-2865,"y":15,"b":1}',
      '{"op":"key","vk":162,"down":true}',
      '{"op":"click","x":-2865,"y":15,"b":2}',
      '{"op":"key","vk":162,"down":false}',
    ]);
  await expect.poll(() => page.context().pages(), LIMIT).toHaveLength(1);

  const again = await page.evaluate(async () => {
    const pressA = () => ruredazidar.linkInput({ op: 'key', vk: 65, down: true });
    await ruredazidar.linkUseScreen('screen:0:0');
    // Arming does not outlive the reload: the same key press is refused until linkArm is called
    // again.
    const unarmed = await pressA();
    await ruredazidar.linkArm(true);
    return [unarmed, await pressA()];
  });
  expect(again).toEqual([false, true]);
  expect(await app.quit()).toBe(0);
  // Key 65 was still down when the application quit, so its release must be the last order
  // written.
  expect(readFileSync(orders, 'utf8')).toMatch(/"vk":65,"down":false}\n$/);
});

it('tells the page which chat a clicked notification belongs to', async () => {
  const { home, env, notes } = makeDesktop();
  const page = await launch({ home, env }).page();
  const click = await page.evaluate(
    () =>
      new Promise((resolve) => {
        // The listener is set first, because the notification program answers with a click as soon
        // as it is shown.
        ruredazidar.onNotifyClick(resolve);
        const body = 'x'.repeat(300);
        void ruredazidar.notifyShow({ title: '', body, peerJid: 'papa@household.test' });
      }),
  );
  expect(click).toEqual({ peerJid: 'papa@household.test' });
  // An empty title is replaced by a name, and of the 300 letters exactly 250 arrive: the space
  // before them and the end of the line leave no room for more.
  expect(notes()[0]).toMatch(/ OrvantaKinvora x{250}$/);
});

it('reaches the clipboard and refuses a text that is too long', async () => {
  const page = await launch().page();
  const text = 'Ключ от дачи';
  const answers = await page.evaluate(async (short) => {
    const written = await ruredazidar.clipboardWriteText(short);
    const refused = await ruredazidar.clipboardWriteText('x'.repeat(16_001));
    // Reading comes after the refused text, so the answer also shows that the refusal left the
    // earlier text in place.
    return [written, refused, await ruredazidar.clipboardReadText()];
  }, text);
  expect(answers).toEqual([true, false, text]);
});

it('shows the page what its user has chosen of the screens and windows, and nothing besides', async () => {
  const app = launch();
  const page = await app.page();
  const { names, pictures, captured, unchosen } = await page.evaluate(async () => {
    const pixelOf = async (picture: HTMLImageElement | HTMLVideoElement) => {
      const context = new OffscreenCanvas(1, 1).getContext('2d');
      // Draws the picture 20 by 20 onto a canvas of one pixel, so only its upper left corner
      // remains. The colour comes back as a string such as "255,0,0,255", which can be compared
      // directly.
      context?.drawImage(picture, 0, 0, 20, 20);
      return String(context?.getImageData(0, 0, 1, 1).data);
    };
    const capture = async () => {
      const video = document.createElement('video');
      video.srcObject = await navigator.mediaDevices.getDisplayMedia();
      await video.play();
      return pixelOf(video);
    };
    const sources = await ruredazidar.listDisplaySources();
    const pictures: string[] = [];
    const captured: string[] = [];
    for (const { id, thumbnail } of sources) {
      const image = Object.assign(new Image(), { src: thumbnail });
      await image.decode();
      pictures.push(await pixelOf(image));
      await ruredazidar.prepareDisplayCapture({ sourceId: id, audio: false });
      captured.push(await capture());
    }
    // No source is prepared this time. The choice made for the last capture must not serve again,
    // so the request has to fail, and the name of its error is kept.
    const unchosen = await capture().catch((error) => error.name);
    return { names: sources.map(({ name }) => name), pictures, captured, unchosen };
  });
  expect(names).toContain('Экран 2');
  // All pictures must differ; if two sources looked alike, a capture of the wrong one could pass
  // the next check.
  expect(new Set(pictures).size).toBe(names.length);
  expect(captured).toEqual(pictures);
  expect(unchosen).toBe('NotAllowedError');
  await app.waitForLog('[main] display: отказ, нет выбора в окне');
});
