/*
 * Runs the kept-file members against a simulated phone disk, from writing a piece through reading
 * and listing it to deleting it. The same piece name asked for under another account must fail,
 * which shows that the account is part of where a piece lies.
 */
import { expect, it, onTestFinished } from 'vitest';
import { startPhone } from '../testing/phone';
import { createPhoneDisk } from '../testing/phone-files';
import { androidMembers } from './members';

const MAMA = 'mama@household.test';
const NAME = 'a1b2c3d4e5f60718';

it('keeps the pieces of sealed files apart for each account', async () => {
  const disk = createPhoneDisk();
  onTestFinished(startPhone({ Filesystem: disk.plugin }).stop);
  const { keptList, keptRead, keptWrite, keptDelete } = androidMembers();
  const bytes = crypto.getRandomValues(new Uint8Array(60_000));
  expect(await keptWrite?.(MAMA, `${NAME}.0`, bytes)).toEqual({ ok: true });
  expect(await keptRead?.(MAMA, `${NAME}.0`)).toEqual({ ok: true, bytes });
  expect(await keptRead?.('papa@household.test', `${NAME}.0`)).toMatchObject({ ok: false });
  expect(await keptList?.(MAMA)).toMatchObject({
    ok: true,
    pieces: [{ name: `${NAME}.0`, bytes: 60_000 }],
  });

  // From here on writes go wrong, so the second piece must be answered as failed. Deleting still
  // succeeds for it, and for the third name, which was never written.
  disk.fault = (method) => (method === 'writeFile' ? 'silent half' : undefined);
  expect(await keptWrite?.(MAMA, `${NAME}.1`, bytes)).toMatchObject({ ok: false });
  expect(await keptDelete?.(MAMA, [`${NAME}.0`, `${NAME}.1`, `${NAME}.2`])).toEqual({ ok: true });
  expect(await keptList?.(MAMA)).toEqual({ ok: true, pieces: [] });
});
