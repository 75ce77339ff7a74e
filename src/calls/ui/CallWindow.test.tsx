import { createRoot } from 'react-dom/client';
import { expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { bareJid } from '../../common/jid';
import '../../platform/look';
import type { CallSession } from '../types';
import { CallWindow } from './CallWindow';
import { useCallView } from './call-view';

const IN_VAIN: CallSession = {
  id: 'call',
  peerJid: bareJid('mama@household.test'),
  direction: 'outgoing',
  media: ['audio'],
  state: 'ended',
  startedAt: 0,
  error: 'Не отвечает',
};

it('says how a call has ended also where nothing moves', async () => {
  document.documentElement.dataset.motion = 'off';
  useCallView.setState({ session: IN_VAIN });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<CallWindow />);
  const reason = page.getByText('Не отвечает');
  await expect.element(reason).toBeInTheDocument();
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(reason.element().checkVisibility({ opacityProperty: true })).toBe(true);
  root.unmount();
  useCallView.setState({ session: null });
  delete document.documentElement.dataset.motion;
});
