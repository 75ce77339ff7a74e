/*
 * Sends voice messages between two applications and measures how loud they are when played, also
 * after one side lost its connection and both were restarted. Each application reaches the server
 * through a link of its own that the test can cut. `loudness` places `measureNext` in the page
 * before it presses the play button, and gets the result from there.
 */
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, openChat, speak, startServer } from './app';

afterEach(endAll);

const voices = (page: Page) => page.locator('.msg-voice');

// Two logins, two recordings and a restart of both sides have to fit into one test, hence five
// minutes.
it('carries a voice from one microphone to the other speakers, also past a cut line and restarts', {
  timeout: 300_000,
}, async () => {
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  // Two separate links, so that cutting this one takes only one side off the server.
  const line = await server.openLink();
  const papasLine = await server.openLink();

  const [mama, papa] = await Promise.all([
    start(line.chromiumFlags),
    start(papasLine.chromiumFlags),
  ]);
  await Promise.all([
    logInAsNew(mama.page, 'mama', 'secret'),
    logInAsNew(papa.page, 'papa', 'secret'),
  ]);
  await openChat(mama.page, 'Папа');
  await openChat(papa.page, 'Мама');
  await speak(mama.page);
  await expect.poll(() => voices(papa.page).count(), LIMIT).toBe(1);
  expect(await loudness(papa.page)).toBeGreaterThan(0.02);

  line.cut();
  await speak(mama.page);
  await expect.poll(() => voices(mama.page).count(), LIMIT).toBe(2);
  // Both quit before the line is restored, so the second message cannot leave during this run. It
  // has to outlast the restart and be sent by the next one.
  await Promise.all([mama.app.quit(), papa.app.quit()]);
  line.restore();
  const [mamaAgain, papaAgain] = await Promise.all([
    start(line.chromiumFlags, mama.app.home),
    start(papasLine.chromiumFlags, papa.app.home),
  ]);
  await openChat(mamaAgain.page, 'Папа');
  await openChat(papaAgain.page, 'Мама');
  await expect.poll(() => voices(papaAgain.page).count(), LIMIT).toBe(2);
  expect(await loudness(papaAgain.page)).toBeGreaterThan(0.02);
  expect(await loudness(mamaAgain.page)).toBeGreaterThan(0.02);
});

async function start(flags: readonly string[], home?: string) {
  const app = launch({ flags, home });
  const page = await app.page();
  page.setDefaultTimeout(LIMIT.timeout);
  return { app, page };
}

/** Plays the last voice message and measures what there is to hear, from 0 to 1. */
async function loudness(page: Page): Promise<number> {
  // Not awaited yet: the promise resolves only after something has played, and the press that
  // starts it comes next. Awaiting it here would wait forever.
  const measuring = page.evaluate(measureNext);
  await voices(page).last().getByRole('button', { name: 'Слушать' }).click();
  return measuring;
}

/** Runs in the page, and waits there for something to play. */
function measureNext(): Promise<number> {
  // Playwright sends this function to the page as text, so it may use nothing from the surrounding
  // module.
  const { play } = HTMLMediaElement.prototype;
  return new Promise((resolve) => {
    HTMLMediaElement.prototype.play = function (
      this: HTMLMediaElement & { captureStream(): MediaStream },
    ) {
      // The original is put back at once, so only the first `play` is measured and later ones run
      // as usual.
      HTMLMediaElement.prototype.play = play;
      const context = new AudioContext();
      const analyser = context.createAnalyser();
      const samples = new Float32Array(analyser.fftSize);
      let loudest = 0;
      this.addEventListener('playing', () => {
        context.createMediaStreamSource(this.captureStream()).connect(analyser);
        setInterval(() => {
          analyser.getFloatTimeDomainData(samples);
          // Samples lie between -1 and 1 and only the positive side counts here: -0.5 alone would
          // leave `loudest` at 0.
          loudest = Math.max(loudest, ...samples);
        }, 20);
        setTimeout(() => resolve(loudest), 1500);
      });
      // The page gets the original's promise, so playing goes on for it as if nothing stood
      // between.
      return play.call(this);
    };
  });
}
