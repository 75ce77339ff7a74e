/*
 * Records a video note in one application and measures in both that picture and sound arrive, then
 * does the same after a restart in the old homes. `film` makes the recording and `watch` plays it
 * inside the page, reducing it to two numbers that `check` holds against lower limits.
 */
import type { Page } from 'playwright-core';
import { afterEach, expect, it } from 'vitest';
import { endAll, LIMIT, launch, logInAsNew, startServer } from './app';

afterEach(endAll);

const openChat = (page: Page, name: string) =>
  page.locator('.chat-row').filter({ hasText: name }).click();

async function film(page: Page): Promise<void> {
  await page.getByTitle('Кака: записать видео-ноту').click();
  await page.getByRole('button', { name: 'Запись' }).click();
  // The counter has to reach three seconds, so that there is enough to measure. One digit is
  // allowed, so 3 to 9 match and 10 would not.
  await page.getByText(/^[3-9]с \/ 60с$/).waitFor();
}

/** Plays the note, and tells how green its picture is and how loud its sound: both up to 1. */
async function watch(page: Page) {
  const note = page.locator('.msg-video-note');
  await note.getByTitle('Смотреть').click();
  return note.locator('video').evaluate(async (video: HTMLVideoElement) => {
    const context = new AudioContext();
    const meter = context.createAnalyser();
    // The cast is needed because TypeScript's types do not know `captureStream`. Taken off its
    // element, it has lost its `this`, hence the `call` below.
    const { captureStream } = video as unknown as { captureStream(): MediaStream };
    context.createMediaStreamSource(captureStream.call(video)).connect(meter);
    const wave = new Float32Array(meter.fftSize);
    let loudest = 0;
    // 150 turns of 20 ms listen for at least three seconds, the least that `film` records. The
    // loudest sample counts, so silence at the start does no harm.
    for (let turn = 0; turn < 150; turn++) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      meter.getFloatTimeDomainData(wave);
      loudest = Math.max(loudest, ...wave.map(Math.abs));
    }
    // Drawn onto a single pixel, the frame becomes one colour. Green is what exceeds the stronger
    // of the others: (0, 128, 0) gives about 0.5, while grey (128, 128, 128) gives 0.
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    canvas?.drawImage(video, 0, 0, 1, 1);
    const [red = 0, green = 0, blue = 0] = canvas?.getImageData(0, 0, 1, 1).data ?? [];
    await context.close();
    return { green: (green - Math.max(red, blue)) / 255, loudest };
  });
}

it('films a note that the other one sees and hears, also after a restart', async () => {
  const server = await startServer(['mama', 'papa']);
  await server.addContacts('mama', [{ jid: 'papa@household.test', name: 'Папа' }]);
  await server.addContacts('papa', [{ jid: 'mama@household.test', name: 'Мама' }]);
  const start = async (home?: string) => {
    const app = launch({ home, flags: server.chromiumFlags });
    const page = await app.page();
    page.setDefaultTimeout(LIMIT.timeout);
    return { app, page };
  };
  const [mama, papa] = await Promise.all([start(), start()]);
  await Promise.all([
    logInAsNew(mama.page, 'mama', 'secret'),
    logInAsNew(papa.page, 'papa', 'secret'),
  ]);
  await openChat(mama.page, 'Папа');
  await openChat(papa.page, 'Мама');

  await film(mama.page);
  await mama.page.getByRole('button', { name: 'Отправить' }).click();
  const check = async (page: Page) => {
    const { green, loudest } = await watch(page);
    expect(green).toBeGreaterThan(0.2);
    expect(loudest).toBeGreaterThan(0.05);
  };
  await check(papa.page);
  await check(mama.page);

  await Promise.all([mama.app.quit(), papa.app.quit()]);
  for (const [{ app }, name] of [
    [mama, 'Папа'],
    [papa, 'Мама'],
  ] as const) {
    // Nobody logs in or films again: account, chat and note must all come from the home folder.
    const { page } = await start(app.home);
    await openChat(page, name);
    await check(page);
  }
});
