import { figure, timed } from '../../bench/figure';
import { makeOwnDevice, makeReferenceDevice, type TestDevice } from '../worker/testing/devices';

const ROUNDTRIPS = 10;

// In a browser, where the worker runs: Node.js takes twice as long for the same arithmetic.
figure('omemo.roundtrip', {
  value: () => measureRoundtrip(makeOwnDevice),
  baseline: () => measureRoundtrip(makeReferenceDevice),
});

/** One message each way in a running conversation, which turns both ratchets. */
async function measureRoundtrip(
  makeDevice: (jid: string, peer: string) => Promise<TestDevice>,
): Promise<number> {
  const mama = await makeDevice('mama@household.test', 'papa@household.test');
  const papa = await makeDevice('papa@household.test', 'mama@household.test');
  await mama.meet(await papa.bundle());
  await exchange(mama, papa);
  const allMs = await timed(async () => {
    for (let round = 0; round < ROUNDTRIPS; round++) await exchange(mama, papa);
  });
  return allMs / ROUNDTRIPS;
}

async function exchange(mama: TestDevice, papa: TestDevice): Promise<void> {
  await papa.read(await mama.write('Ужин в семь?'));
  await mama.read(await papa.write('В семь'));
}
