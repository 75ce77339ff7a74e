/*
 * Writes an installer's choices into a fresh folder, checks what is read from them, and checks
 * that a second reading finds nothing.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { takeInstallerPrefs } from './installer-prefs';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'installer-prefs-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

// In the second case each value is dropped by itself, such as the agreement, whose 11 characters
// are one too many. Text that holds no record gives null instead.
it.each([
  [
    '\uFEFF{"openAtLogin":"1","closeToTray":"0","look":"gold","agreement":"1.2"}',
    { look: 'gold', openAtLogin: true, closeToTray: false, agreement: '1.2' },
  ],
  ['{"look":"pink","motion":"wild","agreement":"1.2.3.4.5.6","openAtLogin":1}', {}],
  ['["gold"]', null],
  ['{"look":', null],
])('hands out what the installer wrote once: %s', (text, prefs) => {
  writeFileSync(join(folder, 'installer-prefs.json'), text);
  expect(takeInstallerPrefs(folder)).toEqual(prefs);
  expect(takeInstallerPrefs(folder)).toBeNull();
});
