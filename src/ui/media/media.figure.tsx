import { afterAll, beforeAll } from 'vitest';
import { cdp, page } from 'vitest/browser';
import { figure } from '../../../bench/figure';
import { bytesToBase64 } from '../../common/bytes';
import { revokeAllMediaUrls } from '../../messaging/files/decrypt-media';
import {
  browserMemoryMb,
  startSecureFileServer,
  type TestFileServer,
} from '../../platform/testing/servers';
import { drawChat, fillChat, makeMessage, preparePage } from '../messages/household.fixture';

const PHOTOS = 300;
const [WIDTH, HEIGHT] = [800, 600];
const STEP_PX = 600;
const BMP_HEAD_BYTES = 54;

let files: TestFileServer;
let close = () => {};

beforeAll(async () => {
  await preparePage();
  // As with sealed files, the page alone remembers them.
  const headers = { 'cache-control': 'no-store' };
  files = await startSecureFileServer({ '/photo.bmp': { base64: makePhoto(), headers } });
});
afterAll(() => files.stop());

/** What a look through an album leaves in memory, against the memory before it. */
figure('media.scroll', {
  unit: 'MB',
  rounds: 1,
  async baseline() {
    revokeAllMediaUrls();
    fillChat(
      Array.from({ length: PHOTOS }, (_, at) => {
        const link = `${files.url}/photo.bmp?${at}`;
        return makeMessage(at, { mediaKind: 'image', mediaUrl: link, body: link });
      }),
      { mamComplete: true },
    );
    close = drawChat();
    await isShown(PHOTOS - 1);
    return settledMemory();
  },
  async value() {
    await scrollTo(0, -STEP_PX);
    await scrollTo(PHOTOS - 1, STEP_PX);
    const memory = await settledMemory();
    close();
    return memory;
  },
});

/** As fast as somebody who looks at everything in passing. */
async function scrollTo(at: number, stepPx: number): Promise<void> {
  while (!pictureOf(at)) {
    page.getByRole('log').element().scrollBy(0, stepPx);
    await passed(50);
  }
  await isShown(at);
}

async function isShown(at: number): Promise<void> {
  while (!pictureOf(at)?.naturalWidth) await passed(50);
}

function pictureOf(at: number): HTMLImageElement | null {
  return document.querySelector(`[data-msg-id=m${at}] img`);
}

/** Without what the browser gives back as soon as somebody else needs it. */
async function settledMemory(): Promise<number> {
  for (let turn = 0; turn < 2; turn++) {
    await cdp().send('HeapProfiler.collectGarbage');
    await cdp().send('Memory.simulatePressureNotification', { level: 'critical' });
    await passed(2_000);
  }
  return browserMemoryMb();
}

function passed(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

/** As many bytes as a photo of a phone. */
function makePhoto(): string {
  const pixelBytes = WIDTH * HEIGHT * 3;
  const photo = new Uint8Array(BMP_HEAD_BYTES + pixelBytes).map((_, at) => (at * at) % 251);
  const head = new DataView(photo.buffer);
  photo.fill(0, 0, BMP_HEAD_BYTES);
  photo.set(new TextEncoder().encode('BM'));
  head.setUint32(2, photo.length, true);
  head.setUint32(10, BMP_HEAD_BYTES, true);
  head.setUint32(14, 40, true);
  head.setInt32(18, WIDTH, true);
  head.setInt32(22, HEIGHT, true);
  head.setUint16(26, 1, true);
  head.setUint16(28, 24, true);
  return bytesToBase64(photo);
}
