import { afterEach, expect, it, vi } from 'vitest';
import { NS, type XmlElement, xml } from '../chats/stanza';
import { useSession } from '../chats/store';
import { bareJid } from '../common/jid';
import { nextConnection } from '../session/guard';
import { setLocalJid } from '../session/runtime';
import type { OpenedControl } from './controls';
import { CALL_SIGNAL_NS, CONTROL_NS } from './kinds';
import { sealedCallRequest, signalsPlan, takeSealedControl } from './routes';
import { sealedControls } from './sealing';

const ME = 'mama@household.test';
const control = (kind = 'music') => xml('control', { xmlns: CONTROL_NS, kind });
const opened: OpenedControl = {
  kind: 'music',
  message: xml('message'),
  sender: bareJid('papa@household.test'),
  deviceId: 1,
  issuedAt: Date.now(),
  isRepeated: false,
};

setLocalJid(`${ME}/desk`);
afterEach(() => vi.restoreAllMocks());

function open(result: Promise<OpenedControl | null>) {
  const openControl = vi.spyOn(sealedControls, 'openControl').mockReturnValue(result);
  const taken: XmlElement[] = [];
  signalsPlan.controls = {
    music: (message) => taken.push(message),
    call: () => {
      throw new Error('not for calls');
    },
  };
  return { openControl, taken };
}

it('gives what was sealed to the one who takes its kind', async () => {
  const { taken } = open(Promise.resolve(opened));
  expect(takeSealedControl(xml('message', null, control()))).toBe(true);
  await vi.waitFor(() => expect(taken).toEqual([opened.message]));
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

it('drops what should have come sealed, also beside something that has', () => {
  const { openControl } = open(Promise.resolve(opened));
  const music = () => xml('music', { xmlns: NS.MUSIC, track: '1' });
  expect(takeSealedControl(xml('message', null, music()))).toBe(true);
  expect(takeSealedControl(xml('message', null, control(), music()))).toBe(true);
  expect(openControl).not.toHaveBeenCalled();
});

it('drops what was opened when the connection has changed meanwhile', async () => {
  let end = (_result: OpenedControl) => {};
  const { taken } = open(
    new Promise((resolve) => {
      end = resolve;
    }),
  );
  takeSealedControl(xml('message', null, control()));
  nextConnection();
  end(opened);
  await new Promise((resolve) => setTimeout(resolve));
  expect(taken).toEqual([]);
});

it('turns down a call signal that nobody has sealed', async () => {
  const iq = xml('iq', { type: 'set', from: 'papa@household.test/phone', id: '1' });
  iq.append(xml('call', { xmlns: CALL_SIGNAL_NS }));
  // Not even that is said to a stranger.
  expect(await sealedCallRequest.answer(iq)).toBeUndefined();
  const papa = { jid: bareJid('papa@household.test'), name: 'Папа', subscription: 'both' } as const;
  useSession.setState({ contacts: [papa] });
  expect(String(await sealedCallRequest.answer(iq))).toContain('not-authorized');
});
