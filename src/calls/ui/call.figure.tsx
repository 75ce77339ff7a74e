import { figure } from '../../../bench/figure';
import { bareJid } from '../../common/jid';
import { clearEveryFrame, measureFrame } from '../../visuals/measure-frame.fixture';
import type { CallSession } from '../types';
import { CallWindow } from './CallWindow';
import { useCallView } from './call-view';

/** The figure is at its largest then, and every point moves. */
const RECONNECTING: CallSession = {
  id: 'call',
  peerJid: bareJid('mama@household.test'),
  direction: 'outgoing',
  media: ['audio'],
  state: 'connecting',
  startedAt: 0,
};

// Nothing is slowed down here, because what counts is the time itself: no more than 4 ms.
figure('call.frame', {
  value() {
    useCallView.setState({ session: RECONNECTING, wasActive: true });
    return measureFrame(<CallWindow />, 1);
  },
  baseline: () => measureFrame(<canvas ref={clearEveryFrame} className="space-backdrop" />, 1),
});
