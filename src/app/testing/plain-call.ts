// For tests only: the least that it takes to be heard.

/** Two who hear each other. */
export async function connectPlainly(): Promise<void> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  const { isHeard, close } = await connect(stream);
  await isHeard;
  close();
}

/** Two of whom one reads what the other writes. */
export async function writePlainly(): Promise<void> {
  const [near, far] = [new RTCPeerConnection(), new RTCPeerConnection()];
  const channel = near.createDataChannel('plain');
  channel.onopen = () => channel.send('Привет');
  const isRead = new Promise((resolve) => {
    far.ondatachannel = (event) => {
      event.channel.onmessage = resolve;
    };
  });
  await agree(near, far);
  await isRead;
  near.close();
  far.close();
}

/** Two connections in one page that need nobody between them. */
export async function connect(stream: MediaStream) {
  const [near, far] = [new RTCPeerConnection(), new RTCPeerConnection()];
  const isHeard = new Promise<void>((resolve) => {
    far.ontrack = ({ track }) => void firstSound(new MediaStream([track])).then(resolve);
  });
  for (const track of stream.getTracks()) near.addTrack(track, stream);
  await agree(near, far);
  const close = () => {
    near.close();
    far.close();
    for (const track of stream.getTracks()) track.stop();
  };
  return { near, isHeard, close };
}

async function agree(near: RTCPeerConnection, far: RTCPeerConnection): Promise<void> {
  await describe(near);
  await far.setRemoteDescription(near.localDescription as RTCSessionDescription);
  await describe(far);
  await near.setRemoteDescription(far.localDescription as RTCSessionDescription);
}

async function describe(connection: RTCPeerConnection): Promise<void> {
  await connection.setLocalDescription();
  while (connection.iceGatheringState !== 'complete') {
    await new Promise((resolve) => {
      connection.onicegatheringstatechange = resolve;
    });
  }
}

export async function firstSound(stream: MediaStream): Promise<void> {
  const [track] = stream.getAudioTracks();
  if (track?.muted) await new Promise((resolve) => track.addEventListener('unmute', resolve));
}
