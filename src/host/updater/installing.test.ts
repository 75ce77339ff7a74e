import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { keepingProgram } from './installing';

it('leaves the old program in place when the new one could not be written whole', () => {
  const folder = mkdtempSync(join(tmpdir(), 'installing-'));
  const program = join(folder, 'Orvanta.AppImage');
  writeFileSync(program, 'old');
  const install = (text: string, isWhole: boolean) => () => {
    rmSync(program);
    writeFileSync(program, text);
    return isWhole;
  };
  expect(keepingProgram(program, install('ne', false))).toBe(false);
  expect(readFileSync(program, 'utf8')).toBe('old');
  expect(keepingProgram(program, install('new', true))).toBe(true);
  expect(readFileSync(program, 'utf8')).toBe('new');
  expect(readdirSync(folder)).toEqual(['Orvanta.AppImage']);
  rmSync(folder, { recursive: true });
});
