import { expect, it } from 'vitest';
import { sanitizeSaveFileName } from './file-name';

it.each([
  ['Фото с дачи.jpg', 'Фото с дачи.jpg'],
  ['..\\..\\autoexec.bat', 'autoexec.bat'],
  ['../../.bashrc', '.bashrc'],
  ['a<b>:c"|?*.txt', 'a_b__c____.txt'],
  ['счёт\u202egpj.exe', 'счёт_gpj.exe'],
  [`счёт.pdf${' \u3164'.repeat(60)}.exe`, 'счёт.pdf .exe'],
  [' письмо. .', 'письмо'],
  ['...', 'file'],
  ['???', 'file'],
  ['', 'file'],
  [undefined, 'file'],
  ['CON.txt', '_CON.txt'],
  ['nul', '_nul'],
  ['com1 .log', '_com1 .log'],
  ['console.txt', 'console.txt'],
  [`${'я'.repeat(300)}.jpg`, `${'я'.repeat(176)}.jpg`],
  [`${'я'.repeat(300)}.${'x'.repeat(20)}`, 'я'.repeat(180)],
])('makes %j safe', (name, safe) => {
  expect(sanitizeSaveFileName(name)).toBe(safe);
});
