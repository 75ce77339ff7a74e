import { create } from 'zustand';
import { callController } from '../controller';
import type { CallSession } from '../types';

/** How long one sees that a call has ended. */
const CALL_END_LINGER_MS = 1_600;

interface CallView {
  /** The call that the window shows, for a moment also after its end. */
  session: CallSession | null;
  minimized: boolean;
  remoteStream: MediaStream | null;
  localStream: MediaStream | null;
  /** What the other side sees of this one. */
  ownVideo: MediaStreamTrack | null;
  /** The two have talked. */
  wasActive: boolean;
}

const NOTHING: CallView = {
  session: null,
  minimized: false,
  remoteStream: null,
  localStream: null,
  ownVideo: null,
  wasActive: false,
};

export const useCallView = create(() => NOTHING);

/** Keeps the window up to date; gives the end of that. */
export function followCalls(): () => void {
  const { getState, setState } = useCallView;
  let farewell: ReturnType<typeof setTimeout> | undefined;

  function show(session: CallSession): void {
    const { session: before, minimized } = getState();
    clearTimeout(farewell);
    if (session.state === 'ended') {
      const isWatched = before?.id === session.id && before.state !== 'failed' && !minimized;
      if (!isWatched) {
        setState(NOTHING);
        return;
      }
      farewell = setTimeout(() => setState(NOTHING), CALL_END_LINGER_MS);
    }
    if (before?.id !== session.id) setState(NOTHING);
    setState({ session, ...(session.state === 'active' && { wasActive: true }) });
  }

  const stop = callController.on((event) => {
    if (event.type === 'state') show(event.session);
    if (event.type === 'ui') setState({ minimized: event.minimized });
    if (event.type === 'local-video') setState({ ownVideo: event.track });
    // Another object each time, so that screens notice its new tracks.
    if (event.type === 'remote-stream' || event.type === 'local-stream') {
      const stream = new MediaStream(event.stream.getTracks());
      setState(event.type === 'local-stream' ? { localStream: stream } : { remoteStream: stream });
    }
  });
  return () => {
    clearTimeout(farewell);
    stop();
    setState(NOTHING);
  };
}
