/** Makes any value plain data, so that it can be redacted member by member. */
export function serializeLogData(value: unknown): unknown {
  if (value === undefined || value === null) return value;
  if (typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean') {
    return value;
  }
  if (isInstance(value, 'MediaStream')) return describeStream(value as MediaStream);
  if (isInstance(value, 'RTCPeerConnection')) return describeConnection(value as RTCPeerConnection);
  try {
    return JSON.parse(JSON.stringify(value, readable));
  } catch {
    return String(value);
  }
}

function isInstance(value: unknown, className: 'MediaStream' | 'RTCPeerConnection'): boolean {
  const type = globalThis[className];
  return typeof type === 'function' && value instanceof type;
}

function readable(_key: string, value: unknown): unknown {
  if (value instanceof Error) {
    return { name: value.name, message: value.message, stack: value.stack };
  }
  if (typeof value === 'bigint') return value.toString();
  if (value instanceof ArrayBuffer) return `ArrayBuffer(${value.byteLength})`;
  if (ArrayBuffer.isView(value)) return `${value.constructor.name}(${value.byteLength})`;
  return value;
}

function describeStream(stream: MediaStream) {
  return {
    type: 'MediaStream',
    id: stream.id,
    active: stream.active,
    tracks: stream.getTracks().map((track) => ({
      kind: track.kind,
      id: track.id,
      label: track.label,
      enabled: track.enabled,
      muted: track.muted,
      readyState: track.readyState,
      settings: readSettings(track),
    })),
  };
}

function readSettings(track: MediaStreamTrack): MediaTrackSettings {
  try {
    return track.getSettings();
  } catch {
    return {};
  }
}

function describeConnection(connection: RTCPeerConnection) {
  const { connectionState, iceConnectionState, iceGatheringState, signalingState } = connection;
  return {
    type: 'RTCPeerConnection',
    connectionState,
    iceConnectionState,
    iceGatheringState,
    signalingState,
  };
}
