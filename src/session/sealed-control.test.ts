import { expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { nextConnection } from './guard';
import { createSealedCallRequest, createSealedControlRoute } from './sealed-control';

const SEALED = 'urn:test:sealed';
const control = () => xml('control', { xmlns: SEALED });

/**
 * `push` returns the new length, so the first route refuses (1 < 0) and the second accepts. The
 * third would accept too, but `seen` shows whether it was asked.
 */
function makeRoute(opened: Promise<XmlElement | null>) {
  const seen: string[] = [];
  const openControl = vi.fn(() => opened);
  const route = createSealedControlRoute({
    controlNs: SEALED,
    openControl,
    // A direction without an inner message gives null, which stands for a forged carbon here.
    unwrapCarbon(message) {
      const direction = message.getChild('sent') ? ('sent' as const) : ('received' as const);
      const inner = message.getChild(direction)?.getChild('message');
      return inner ? { message: inner, direction } : null;
    },
    routes: [
      () => seen.push('first') < 0,
      () => seen.push('taker') > 0,
      () => seen.push('never asked') > 0,
    ],
  });
  return { route, openControl, seen };
}

it('offers what was sealed until someone takes it', async () => {
  const opened = Promise.resolve(xml('message'));
  const { route, seen } = makeRoute(opened);
  expect(route(xml('message', null, control()))).toBe(true);
  await opened;
  await vi.waitFor(() => expect(seen).toEqual(['first', 'taker']));
  // Without a control element the stanza is left to other routes.
  expect(route(xml('message', null, xml('body', null, 'plain')))).toBe(false);
});

it('opens a received carbon, of the own devices’ copies only reactions, and no forged one', () => {
  const { route, openControl } = makeRoute(Promise.resolve(null));
  const carbon = (direction: string, inner?: XmlElement) =>
    xml('message', null, xml(direction, { xmlns: NS.CARBONS }, inner));
  expect(route(carbon('received', xml('message', null, control())))).toBe(true);
  expect(openControl).toHaveBeenCalledOnce();
  // Taken, yet the opener's count stays at one: a sent control without the reactions kind isn't
  // opened.
  expect(route(carbon('sent', xml('message', null, control())))).toBe(true);
  expect(route(carbon('received'))).toBe(true);
  expect(openControl).toHaveBeenCalledOnce();
  route(carbon('sent', xml('message', null, xml('control', { xmlns: SEALED, kind: 'reactions' }))));
  expect(openControl).toHaveBeenCalledTimes(2);
});

it('drops what was opened when the connection has changed meanwhile', async () => {
  let open = (_message: XmlElement) => {};
  const opening = new Promise<XmlElement>((resolve) => {
    open = resolve;
  });
  const { route, seen } = makeRoute(opening);
  route(xml('message', null, control()));
  nextConnection();
  open(xml('message'));
  // Lets pending promise callbacks run first; checked at once, `seen` would be empty in any case.
  await new Promise((resolve) => setTimeout(resolve));
  expect(seen).toEqual([]);
});

it('answers a sealed call signal, and turns down what nobody knows or nobody sealed', async () => {
  const request = createSealedCallRequest({
    callNs: SEALED,
    async openCallSignal(iq) {
      if (!iq.attrs.id) throw new Error('forged');
      return iq;
    },
    routes: [(iq) => iq.attrs.id === 'known'],
    callSignalReply: () => true,
  });
  // As text, a plain `true` and an error element can be compared alike.
  const answer = async (id?: string) => String(await request.answer(xml('iq', { id })));
  expect(await answer('known')).toBe('true');
  expect(await answer('other')).toContain('item-not-found');
  expect(await answer()).toContain('not-authorized');
});
