// For tests only.

/** Notes every connection and every captured track of this page from now on. */
export function watchWhatOpens() {
  let connections: RTCPeerConnection[] = [];
  let tracks: MediaStreamTrack[] = [];
  const Connection = RTCPeerConnection;
  window.RTCPeerConnection = class extends Connection {
    constructor(options?: RTCConfiguration) {
      super(options);
      connections.push(this);
    }
  };
  const { mediaDevices } = navigator;
  for (const way of ['getUserMedia', 'getDisplayMedia'] as const) {
    const capture = mediaDevices[way].bind(mediaDevices);
    mediaDevices[way] = async (wanted?: object) => {
      const stream = await capture(wanted);
      tracks.push(...stream.getTracks());
      return stream;
    };
  }
  return {
    /** In the order in which they were opened. */
    tracks: () => tracks,
    whatIsOpen: () => [
      ...connections.filter(({ signalingState }) => signalingState !== 'closed'),
      ...tracks.filter(({ readyState }) => readyState === 'live'),
    ],
    forget() {
      connections = [];
      tracks = [];
    },
  };
}
