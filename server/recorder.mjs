import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { createServer } from 'node:tls';

/** Ends the encryption in front of the server, so that what is said can be read. */
export async function createRecorder(certificate, serverPort) {
  const [cert, key] = await Promise.all([readFile(certificate.cert), readFile(certificate.key)]);
  const sockets = new Set();
  const said = [];
  const carried = [];
  const server = createServer({ cert, key }, (near) => {
    const far = connect({ port: serverPort, host: '127.0.0.1', noDelay: true });
    for (const [source, destination, from] of [
      [near, far, 'client'],
      [far, near, 'server'],
    ]) {
      sockets.add(source);
      const read = webSocketReader(
        (text) => said.push({ from, text }),
        (chunk) => carried.push(chunk),
      );
      source.on('data', read);
      source.on('error', () => destination.destroy());
      source.on('close', () => sockets.delete(source));
      source.pipe(destination);
    }
  });
  server.on('tlsClientError', () => {});
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  server.unref();
  return {
    port: server.address().port,
    heard: () => [...said],
    carried: () => Buffer.concat(carried),
    async close() {
      for (const socket of sockets) socket.destroy();
      server.close();
    },
  };
}

/**
 * Reads one direction of a WebSocket connection, from its HTTP head on, into whole messages. Any other
 * connection is passed on as it comes.
 */
function webSocketReader(onMessage, onOther) {
  let rest = Buffer.alloc(0);
  let isHeadRead = false;
  let isOther = false;
  let parts = [];

  return (chunk) => {
    if (isOther) {
      onOther(chunk);
      return;
    }
    rest = Buffer.concat([rest, chunk]);
    if (!isHeadRead) {
      const end = rest.indexOf('\r\n\r\n');
      if (end < 0) return;
      if (!/^upgrade: *websocket/im.test(rest.toString('latin1', 0, end))) {
        isOther = true;
        onOther(rest);
        return;
      }
      isHeadRead = true;
      rest = rest.subarray(end + 4);
    }
    for (let frame = readFrame(rest); frame; frame = readFrame(rest)) {
      rest = rest.subarray(frame.size);
      if (frame.opcode > 2) continue;
      parts.push(frame.payload);
      if (!frame.isLast) continue;
      onMessage(Buffer.concat(parts).toString('utf8'));
      parts = [];
    }
  };
}

function readFrame(bytes) {
  if (bytes.length < 2) return null;
  const isMasked = bytes[1] >= 0x80;
  let length = bytes[1] & 0x7f;
  let at = 2;
  if (length === 126) {
    if (bytes.length < 4) return null;
    length = bytes.readUInt16BE(2);
    at = 4;
  } else if (length === 127) {
    if (bytes.length < 10) return null;
    length = Number(bytes.readBigUInt64BE(2));
    at = 10;
  }
  const mask = isMasked ? bytes.subarray(at, at + 4) : null;
  if (isMasked) at += 4;
  if (bytes.length < at + length) return null;
  const payload = Buffer.from(bytes.subarray(at, at + length));
  if (mask) for (let i = 0; i < length; i++) payload[i] ^= mask[i & 3];
  return { opcode: bytes[0] & 0x0f, isLast: bytes[0] >= 0x80, payload, size: at + length };
}
