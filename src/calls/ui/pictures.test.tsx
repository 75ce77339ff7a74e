import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { bareJid } from '../../common/jid';
import type { CallSession } from '../types';
import { useCallView } from './call-view';
import { PersonCallBar } from './PersonCallBar';

it('takes a voice call for one in Firefox, too, where a track without a picture isn’t muted', async () => {
  const [track] = document.createElement('canvas').captureStream().getVideoTracks();
  if (!track) throw new Error('no track');
  vi.spyOn(track, 'getSettings').mockReturnValue({ width: 0, height: 0 });
  useCallView.setState({ remoteStream: new MediaStream([track]) });
  const session: CallSession = {
    ...{ id: 'voice', peerJid: bareJid('mama@household.test'), direction: 'outgoing' },
    ...{ media: ['audio'], state: 'active', startedAt: 0 },
  };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  root.render(<PersonCallBar session={session} />);
  await expect.element(page.getByText('Звонок · На линии', { exact: true })).toBeVisible();
  // The size comes only with the first picture, and nothing tells of that.
  root.render(<PersonCallBar session={{ ...session, remoteVideo: true }} />);
  await expect.element(page.getByText('Видеозвонок · На линии')).toBeVisible();
  root.unmount();
});
