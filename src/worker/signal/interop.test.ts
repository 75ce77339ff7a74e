import { describe, expect, it } from 'vitest';
import { makeOwnDevice, makeReferenceDevice, type Sent, type TestDevice } from '../testing/devices';

const MAMA = 'mama@household.test';
const PAPA = 'papa@household.test';

/** Two copies of one code agree on any mistake, so one end always runs another implementation. */
const pairs = [
  { name: 'own device writes first', first: makeOwnDevice, second: makeReferenceDevice },
  { name: 'own device answers', first: makeReferenceDevice, second: makeOwnDevice },
];

describe.each(pairs)('$name', ({ first, second }) => {
  async function makeDevices(options?: { withoutPreKey: boolean }) {
    const mama = await first(MAMA, PAPA);
    const papa = await second(PAPA, MAMA);
    await mama.meet(await papa.bundle(options));
    return { mama, papa };
  }

  it.each([{ withoutPreKey: false }, { withoutPreKey: true }])(
    'carries a conversation, started with %o',
    async (options) => {
      const { mama, papa } = await makeDevices(options);
      const opening = [await mama.write('1'), await mama.write('2')];
      expect(opening.map(({ prekey }) => prekey)).toEqual([true, true]);
      expect(await readAll(papa, opening)).toEqual(['1', '2']);

      for (const turn of ['3', '4', '5']) {
        const answer = await papa.write(`papa ${turn}`);
        const reply = [await mama.read(answer), await mama.write(`mama ${turn}`)] as const;
        expect(reply[0]).toBe(`papa ${turn}`);
        expect(await papa.read(reply[1])).toBe(`mama ${turn}`);
        expect([answer.prekey, reply[1].prekey]).toEqual([false, false]);
      }
    },
  );

  it('opens late messages, also from an earlier turn, and does without the lost ones', async () => {
    const { mama, papa } = await makeDevices();
    const [zero, one, , three] = await writeAll(mama, ['0', '1', '2', '3']);
    expect(await readAll(papa, [three, zero])).toEqual(['3', '0']);

    expect(await mama.read(await papa.write('yes?'))).toBe('yes?');
    const [four, , six] = await writeAll(mama, ['4', '5', '6']);
    expect(await readAll(papa, [six, one, four])).toEqual(['6', '1', '4']);
  });

  it('opens no message twice', async () => {
    const { mama, papa } = await makeDevices();
    const opening = await mama.write('once');
    await papa.read(opening);
    await expect(papa.read(opening)).rejects.toThrow();
    await mama.read(await papa.write('answer'));
    const later = await mama.write('twice?');
    await papa.read(later);
    await expect(papa.read(later)).rejects.toThrow();
    expect(await papa.read(await mama.write('on we go'))).toBe('on we go');
  });

  it('lets both write first at the same time', async () => {
    const { mama, papa } = await makeDevices();
    await papa.meet(await mama.bundle());
    const [fromMama, fromPapa] = [await mama.write('hello'), await papa.write('hi')];
    expect([await papa.read(fromMama), await mama.read(fromPapa)]).toEqual(['hello', 'hi']);

    for (const turn of ['1', '2']) {
      expect(await papa.read(await mama.write(`mama ${turn}`))).toBe(`mama ${turn}`);
      expect(await mama.read(await papa.write(`papa ${turn}`))).toBe(`papa ${turn}`);
    }
  });
});

it('goes over to a new session while messages of the old one are on their way', async () => {
  const mama = await makeOwnDevice(MAMA, PAPA);
  const papa = await makeReferenceDevice(PAPA, MAMA);
  await mama.meet(await papa.bundle());
  await papa.read(await mama.write('hello'));
  await mama.read(await papa.write('hi'));
  const onItsWay = await papa.write('old session');
  await mama.meet(await papa.bundle({ withoutPreKey: true }));
  const renewed = await mama.write('new session');
  expect(await mama.read(onItsWay)).toBe('old session');
  expect(await papa.read(renewed)).toBe('new session');
  expect(await mama.read(await papa.write('fine'))).toBe('fine');
});

it('stays readable when two people keep writing at the same time', async () => {
  // The reference loses messages here, even when it talks to itself.
  const mama = await makeOwnDevice(MAMA, PAPA);
  const papa = await makeOwnDevice(PAPA, MAMA);
  await mama.meet(await papa.bundle());
  await papa.meet(await mama.bundle());
  for (const round of ['0', '1', '2', '3']) {
    const crossing = { toPapa: await mama.write(round), toMama: await papa.write(round) };
    expect(await papa.read(crossing.toPapa)).toBe(round);
    expect(await mama.read(crossing.toMama)).toBe(round);
  }
});

async function writeAll(device: TestDevice, texts: string[]) {
  const sent = [];
  for (const text of texts) sent.push(await device.write(text));
  return sent;
}

async function readAll(device: TestDevice, messages: (Sent | undefined)[]) {
  const texts = [];
  for (const message of messages) texts.push(message && (await device.read(message)));
  return texts;
}
