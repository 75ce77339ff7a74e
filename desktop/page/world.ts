import { openChannel } from './channel';
import { handOverDisplayCapture } from './display-capture';
import { createMembrane } from './membrane';

// Runs in the page's own world before the page's first script, and puts there what the preload
// script exposes.
const channel = openChannel('-page', '-preload');
const membrane = createMembrane(channel.send);

channel.listen((crossing) => {
  if (crossing.kind === 'capture') {
    type Ask = Parameters<typeof handOverDisplayCapture>[0];
    return handOverDisplayCapture(membrane.unpack(crossing.ask) as Ask);
  }
  if (crossing.kind !== 'expose') return membrane.receive(crossing);
  const value = deepFreeze(membrane.unpack(crossing.value));
  Object.defineProperty(globalThis, crossing.name, { value, enumerable: true });
});

function deepFreeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null) {
    for (const member of Object.values(value)) deepFreeze(member);
  }
  return Object.freeze(value);
}
