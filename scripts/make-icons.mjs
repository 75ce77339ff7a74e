// Draws the emblem in every size that window, tray, installer and browser tab need. Needs Chromium.
// node scripts/make-icons.mjs
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { chromium } from 'playwright-core';
import { findChromium } from './chromium.mjs';

const HOST_ICONS = fileURLToPath(new URL('../src/host/icons', import.meta.url));
const PAGE_ICONS = fileURLToPath(new URL('../public/icons', import.meta.url));
const ANDROID_ICONS = fileURLToPath(
  new URL('../android/app/src/main/res/drawable-nodpi', import.meta.url),
);

/** Windows takes from one file whatever fits task bar, title and installer on each screen. */
const WINDOWS_SIZES = [16, 20, 24, 32, 40, 48, 64, 128, 256];
/** The tray's icon has 16 points; Electron finds the others by their names. */
const TRAY_SCALES = { '': 1, '@1.25x': 1.25, '@1.5x': 1.5, '@2x': 2, '@3x': 3 };

/** On a grid of 24 units. Where there are few pixels the ring is broader and stands off the ball. */
function emblem(size) {
  const isSmall = size < 48;
  const [ring, gap, shade] = isSmall ? [1.9, 0.7, '#b0741f'] : [1.35, 0, '#6b4312'];
  const [radius, rx, ry] = isSmall ? [8.5, 10.8, 3.3] : [7.8, 11, 3.5];
  const half = (sweep) => `M${(12 - rx).toFixed(1)} 12a${rx} ${ry} 0 0 ${sweep} ${2 * rx} 0`;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 24 24" fill="none">
  <title>Orvanta</title>
  <defs>
    <radialGradient id="ball" cx="0.36" cy="0.3" r="0.78">
      <stop offset="0" stop-color="#ffe7a6"/>
      <stop offset="0.45" stop-color="#e0a941"/>
      <stop offset="1" stop-color="${shade}"/>
    </radialGradient>
    <linearGradient id="ring" gradientUnits="userSpaceOnUse" x1="1" y1="12" x2="23" y2="12">
      <stop offset="0" stop-color="#86cdff"/>
      <stop offset="0.5" stop-color="#fff3d4"/>
      <stop offset="1" stop-color="#a97cff"/>
    </linearGradient>
    <mask id="front" maskUnits="userSpaceOnUse" x="0" y="0" width="24" height="24">
      <path fill="#fff" d="M0 0H24V24H0Z"/>
      <path stroke="#000" stroke-width="${ring + gap * 2}" d="${half(0)}" transform="rotate(-22 12 12)"/>
    </mask>
  </defs>
  <path stroke="url(#ring)" stroke-width="${ring}" d="${half(1)}" transform="rotate(-22 12 12)"/>
  <circle cx="12" cy="12" r="${radius}" fill="url(#ball)"${gap ? ' mask="url(#front)"' : ''}/>
  <path stroke="url(#ring)" stroke-width="${ring}" stroke-linecap="round" d="${half(0)}" transform="rotate(-22 12 12)"/>
</svg>
`;
}

const browser = await chromium.launch({ executablePath: findChromium() ?? undefined });
const page = await browser.newPage();

async function draw(size, margin = 0) {
  const side = size + 2 * margin;
  await page.setViewportSize({ width: side, height: side });
  await page.setContent(`<style>body{margin:${margin}px}svg{display:block}</style>${emblem(size)}`);
  return page.screenshot({ omitBackground: true });
}

/** The pictures one after another, behind a list of where each begins. */
function packIco(pictures) {
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  for (const [index, { size, png }] of pictures.entries()) {
    const at = 6 + 16 * index;
    // A byte has no room for 256, so that one is called 0.
    head.writeUInt8(size % 256, at);
    head.writeUInt8(size % 256, at + 1);
    head.writeUInt16LE(1, at + 4);
    head.writeUInt16LE(32, at + 6);
    head.writeUInt32LE(png.length, at + 8);
    head.writeUInt32LE(offset, at + 12);
    offset += png.length;
  }
  return Buffer.concat([head, ...pictures.map(({ png }) => png)]);
}

mkdirSync(PAGE_ICONS, { recursive: true });
const pictures = [];
for (const size of WINDOWS_SIZES) pictures.push({ size, png: await draw(size) });
writeFileSync(join(HOST_ICONS, 'icon.ico'), packIco(pictures));
writeFileSync(join(HOST_ICONS, 'icon.png'), await draw(256));
for (const [name, scale] of Object.entries(TRAY_SCALES)) {
  writeFileSync(join(HOST_ICONS, `tray${name}.png`), await draw(16 * scale));
}
writeFileSync(join(PAGE_ICONS, 'emblem.svg'), emblem(32));
// For browsers that take no drawing, and for phones that put a page among the applications.
writeFileSync(join(PAGE_ICONS, 'emblem-180.png'), await draw(180));
// Phones cut a shape of their own out of it, which may take all but the middle two thirds.
mkdirSync(ANDROID_ICONS, { recursive: true });
writeFileSync(join(ANDROID_ICONS, 'emblem.png'), await draw(264, 84));
await browser.close();
