import { afterEach, expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { nextConnection } from '../session/guard';
import { setLocalJid } from '../session/runtime';
import { CALL_SIGNAL_NS } from './kinds';
import { sealedCallRequest, signalsPlan, takeSealedControl } from './routes';
import { CONTROL_NS } from './sealed-control';
import { sealedControls } from './sealing';

const ME = 'mama@household.test';
const control = (kind = 'call') => xml('control', { xmlns: CONTROL_NS, kind });

setLocalJid(`${ME}/desk`);
afterEach(() => vi.restoreAllMocks());

function open(opened: Promise<XmlElement | null>) {
  const seen: string[] = [];
  const openControl = vi.spyOn(sealedControls, 'openControl').mockReturnValue(opened);
  signalsPlan.controls = [
    () => seen.push('first') < 0,
    () => seen.push('taker') > 0,
    () => seen.push('never asked') > 0,
  ];
  return { openControl, seen };
}

it('offers what was sealed until someone takes it', async () => {
  const opened = Promise.resolve(xml('message'));
  const { seen } = open(opened);
  expect(takeSealedControl(xml('message', null, control()))).toBe(true);
  await vi.waitFor(() => expect(seen).toEqual(['first', 'taker']));
  expect(takeSealedControl(xml('message', null, xml('body', null, 'plain')))).toBe(false);
});

it('opens a received carbon, but no forged one, and leaves reactions to the messages', () => {
  const { openControl } = open(Promise.resolve(null));
  const carbon = (direction: 'sent' | 'received', child: XmlElement, from = ME) => {
    const inner = xml('message', { [direction === 'sent' ? 'from' : 'to']: ME }, child);
    const forwarded = xml('forwarded', { xmlns: NS.FORWARD }, inner);
    return xml('message', { from }, xml(direction, { xmlns: NS.CARBONS }, forwarded));
  };
  expect(takeSealedControl(carbon('received', control()))).toBe(true);
  expect(openControl).toHaveBeenCalledOnce();
  expect(takeSealedControl(carbon('sent', control()))).toBe(true);
  expect(takeSealedControl(carbon('received', control(), 'papa@household.test'))).toBe(true);
  expect(openControl).toHaveBeenCalledOnce();
  expect(takeSealedControl(carbon('sent', control('reactions')))).toBe(false);
});

it('drops what was opened when the connection has changed meanwhile', async () => {
  let end = (_message: XmlElement) => {};
  const { seen } = open(
    new Promise((resolve) => {
      end = resolve;
    }),
  );
  takeSealedControl(xml('message', null, control()));
  nextConnection();
  end(xml('message'));
  await new Promise((resolve) => setTimeout(resolve));
  expect(seen).toEqual([]);
});

it('turns down a call signal that nobody has sealed', async () => {
  const iq = xml('iq', { type: 'set', from: 'papa@household.test/phone', id: '1' });
  iq.append(xml('call', { xmlns: CALL_SIGNAL_NS }));
  expect(String(await sealedCallRequest.answer(iq))).toContain('not-authorized');
});
