// For tests only: what connects people, and must end with that.
import { vi } from 'vitest';

let connections: RTCPeerConnection[] = [];
/** In the order in which they were opened. */
export let tracks: MediaStreamTrack[] = [];

/** From now on, until the mocks are restored. */
export function watchWhatOpens(): void {
  connections = [];
  tracks = [];
  const Connection = RTCPeerConnection;
  vi.stubGlobal(
    'RTCPeerConnection',
    class extends Connection {
      constructor(options?: RTCConfiguration) {
        super(options);
        connections.push(this);
      }
    },
  );
  const { mediaDevices } = navigator;
  for (const way of ['getUserMedia', 'getDisplayMedia'] as const) {
    const capture = mediaDevices[way].bind(mediaDevices);
    vi.spyOn(mediaDevices, way).mockImplementation(async (wanted?: object) => {
      const stream = await capture(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    });
  }
}

export function whatIsOpen(): unknown[] {
  return [
    ...connections.filter(({ signalingState }) => signalingState !== 'closed'),
    ...tracks.filter(({ readyState }) => readyState === 'live'),
  ];
}
