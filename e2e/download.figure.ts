/*
 * Measures how many compressed kilobytes a first visit to the built site costs, and sets against
 * it a bundle that merely renders one word with React. The site is built and served once before
 * the measuring, and a browser loads it for the first value. The second value needs no browser, as
 * the bundle is made in memory. Both pass through compressedSize, which keeps them comparable.
 */
import { gzipSync } from 'node:zlib';
import { type Browser, chromium } from 'playwright-core';
import { build, type PreviewServer, preview, type Rolldown } from 'vite';
import { afterAll, beforeAll } from 'vitest';
import { figure } from '../bench/figure';
import { findChromium } from '../scripts/chromium.mjs';
import { LIMIT } from './app';
import { APP_FOLDER, setup } from './build';

const KILOBYTE = 1024;

let removeBuild = () => {};
let site: PreviewServer;
let browser: Browser;

beforeAll(async () => {
  removeBuild = setup();
  site = await preview({ root: APP_FOLDER, logLevel: 'warn', preview: { port: 0 } });
  browser = await chromium.launch({ executablePath: findChromium() ?? undefined });
}, 120_000);

afterAll(async () => {
  await browser.close();
  await site.close();
  removeBuild();
});

/** What a browser fetches until the login form stands there, against a page that draws one word. */
figure('download', { unit: 'KB', rounds: 1, value: measureFirstVisit, baseline: measureLeastPage });

async function measureFirstVisit(): Promise<number> {
  const page = await browser.newPage();
  const bodies: Promise<Buffer>[] = [];
  // Listens before the page is opened, so that the document itself is counted. Bodies are
  // collected as promises and awaited later; each is compressed on its own, and headers are not
  // included.
  page.on('response', (response) => bodies.push(response.body()));
  await page.goto(site.resolvedUrls?.local[0] ?? '', { waitUntil: 'networkidle' });
  await page.locator('input[type=password]').waitFor({ timeout: LIMIT.timeout });
  const sizes = (await Promise.all(bodies)).map(compressedSize);
  return sizes.reduce((sum, size) => sum + size, 0);
}

async function measureLeastPage(): Promise<number> {
  const code = `import { createRoot } from 'react-dom/client';
    createRoot(document.body).render('Привет');`;
  const plugin = {
    name: 'least-page',
    // The entry exists only under this made-up name: the plugin claims the id and supplies the
    // code, and other imports are resolved as usual.
    resolveId: (id: string) => (id === 'least-page' ? id : null),
    load: (id: string) => (id === 'least-page' ? code : null),
  };
  const { output } = (await build({
    configFile: false,
    logLevel: 'warn',
    plugins: [plugin],
    define: { 'process.env.NODE_ENV': '"production"' },
    build: { write: false, copyPublicDir: false, rolldownOptions: { input: 'least-page' } },
  })) as Rolldown.RolldownOutput;
  return compressedSize(output[0].code);
}

/** As servers send it. */
function compressedSize(body: Buffer | string): number {
  return gzipSync(body).length / KILOBYTE;
}
