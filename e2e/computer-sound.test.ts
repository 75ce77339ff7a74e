/*
 * Puts three people into one cabin, lets the first play a tone from her computer, and measures in
 * each page how many sounding players carry it. The listeners must count one and the source none.
 * notePlayers has to be installed in a page before the application plays anything, because
 * countTones later examines just the media elements it collected. expectTones joins the two by
 * polling countTones until the count holds.
 */
import { fileURLToPath } from 'node:url';
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { pretendWindows } from '../src/host/windows/stand-in';
import { doAsAsked, endAll, LIMIT, launch, logInAsNew, makeHome, startServer } from './app';

const MUSIC_PROGRAM = fileURLToPath(
  new URL('../src/host/app-sound/tone.fixture.mjs', import.meta.url),
);
const FILM = fileURLToPath(new URL('./fixtures/cinema.webm', import.meta.url));
const PEOPLE = { mama: 'Мама', papa: 'Папа', anna: 'Анна' };
/**
 * The same number goes to the playing program through TONE and to countTones as the pitch to look
 * for, so the two cannot drift apart. At 48,000 samples a second and an FFT of 4096 a bin is about
 * 11.7 Hz wide, which puts 1,500 Hz exactly on bin 128.
 */
const HERTZ = 1_500;

afterEach(endAll);

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

it('lets everybody in a cabin hear once what one computer plays', {
  timeout: 240_000,
}, async () => {
  const server = await startServer(Object.keys(PEOPLE), 'secret', { turn: true, isFrugal: true });
  const env = { ...pretendWindows(makeHome(), MUSIC_PROGRAM), TONE: String(HERTZ) };
  const pages = await Promise.all(
    Object.keys(PEOPLE).map(async (user) => {
      const others = Object.entries(PEOPLE).filter(([other]) => other !== user);
      await server.addContacts(
        user,
        others.map(([other, name]) => ({ jid: `${other}@${server.domain}`, name })),
      );
      const page = await launch({ flags: server.chromiumFlags, env }).page();
      page.setDefaultTimeout(LIMIT.timeout);
      // Comes before the login, since a play() called earlier would leave its element out of the
      // set and the counts too low.
      await page.evaluate(notePlayers);
      await logInAsNew(page, user, 'secret');
      return page;
    }),
  );
  const [mama, papa, anna] = pages as [Page, Page, Page];

  await mama.getByRole('navigation').getByRole('button', { name: 'Dezad' }).click();
  await button(mama, 'Создать каюту').click();
  for (const name of ['Папа', 'Анна']) await mama.getByRole('checkbox', { name }).check();
  await mama.keyboard.press('Enter');
  await mama.locator('.cabin-row', { hasText: 'вы здесь' }).click();
  for (const page of [papa, anna]) await button(page, /Приглашение в каюту/).click();
  for (const page of pages) await doAsAsked(page);
  for (const page of pages) await page.locator('.cabin-header', { hasText: '3 / 10' }).waitFor();

  await button(mama, 'Tunora').click();
  await button(mama, 'Яндекс Музыка в каюту').click();
  await mama.getByText('Музыка идёт от робота Tunora').waitFor();
  for (const page of [papa, anna]) await expectTones(page, 1);
  await button(papa, /Яндекс Музыка · Мама/)
    .first()
    .waitFor();

  // Leaving and entering again would show a tone that is lost or doubled for the one who returns.
  // Papa, who stayed, must still hear one, and Mama none of her own sound.
  await button(anna, 'Выйти из каюты').last().click();
  await anna.locator('.cabin-row').click();
  await expectTones(anna, 1);
  await expectTones(papa, 1);
  await expectTones(mama, 0);

  await button(mama, 'Яндекс Музыка в каюте').first().click();
  for (const page of [papa, anna]) await expectTones(page, 0);

  // A film is heard alone.
  await button(mama, 'Яндекс Музыка в каюту').click();
  const robot = button(papa, /Яндекс Музыка · Мама/).first();
  await robot.waitFor();
  await button(papa, /^Экран$/).click();
  await button(papa, 'Совместный просмотр').click();
  // Listens before the click that opens the chooser and awaits it only afterwards; the event could
  // otherwise be over before anybody waits for it.
  const choice = papa.waitForEvent('filechooser');
  await button(papa, 'Свой файл').click();
  await (await choice).setFiles(FILM);
  await robot.waitFor({ state: 'detached' });
});

/** Twice in a row, because something more may be on its way. */
async function expectTones(page: Page, count: number): Promise<void> {
  const look = () => page.evaluate(countTones, HERTZ);
  await expect.poll(async () => [await look(), await look()], LIMIT).toEqual([count, count]);
}

/** Voices play apart from the document, so what plays them is remembered here. */
function notePlayers(): void {
  const world = globalThis as unknown as { players: Set<HTMLMediaElement> };
  // A set, so an element that is played, paused and played again counts once. The function runs
  // inside the page and can use nothing from this module, which is why the set hangs on
  // globalThis.
  world.players = new Set();
  const { play } = HTMLMediaElement.prototype;
  HTMLMediaElement.prototype.play = function () {
    world.players.add(this);
    return play.call(this);
  };
}

/** In how much of what is heard the tone is the loudest. */
async function countTones(hertz: number): Promise<number> {
  const { players } = globalThis as unknown as { players: Set<HTMLMediaElement> };
  const context = new AudioContext({ sampleRate: 48_000 });
  const analysers = [...players].flatMap(({ srcObject, muted, volume, paused }) => {
    const isHeard = srcObject instanceof MediaStream && !muted && volume > 0 && !paused;
    if (!isHeard || srcObject.getAudioTracks().length === 0) return [];
    const analyser = new AnalyserNode(context, { fftSize: 4096 });
    context.createMediaStreamSource(srcObject).connect(analyser);
    return analyser;
  });
  // Gives the analysers time to fill: 4096 samples alone take about 85 ms.
  await new Promise((resolve) => setTimeout(resolve, 700));
  const tones = analysers.filter((analyser) => {
    const spectrum = new Float32Array(analyser.frequencyBinCount);
    analyser.getFloatFrequencyData(spectrum);
    const loudest = Math.max(...spectrum);
    // Turns the loudest bin into hertz: bin 128 gives 128 × 48,000 / 4096 = 1,500. Within 20 Hz
    // only bins 127 to 129 pass. Silence reads as minus infinity and fails the -50 dB floor.
    const pitch = (spectrum.indexOf(loudest) * context.sampleRate) / analyser.fftSize;
    return loudest > -50 && Math.abs(pitch - hertz) < 20;
  });
  await context.close();
  return tones.length;
}
