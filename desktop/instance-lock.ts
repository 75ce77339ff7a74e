import { createHash } from 'node:crypto';
import { connect, createServer } from 'node:net';

export interface InstanceLock {
  isMine: boolean;
  /** The copy that has the lock knows of this launch. */
  told: Promise<void>;
}

/**
 * A lock on a folder that the system takes back when its holder ends, however that happens.
 * `onSecond` gets the command line of every later launch.
 */
export function takeLock(
  folder: string,
  commandLine: readonly string[] = [],
  onSecond: (commandLine: string[]) => void = () => {},
): InstanceLock {
  const key = createHash('sha256').update(folder).digest('hex');
  // These addresses are no files, so a dead holder leaves none behind.
  const address = process.platform === 'win32' ? `\\\\.\\pipe\\${key}` : `\0${key}`;
  const server = createServer(async (caller) => {
    caller.on('error', () => {});
    let text = '';
    for await (const chunk of caller.setEncoding('utf8')) text += chunk;
    onSecond(JSON.parse(text));
  });
  server.on('error', () => {});
  server.listen(address);
  // Node.js binds such an address at once and only reports it later.
  if (server.listening) return { isMine: true, told: Promise.resolve() };
  return { isMine: false, told: tell(address, JSON.stringify(commandLine)) };
}

function tell(address: string, text: string): Promise<void> {
  return new Promise((resolve) => {
    const line = connect(address, () => line.end(text));
    line.on('close', () => resolve());
    // It ended just now, so there is nobody to tell.
    line.on('error', () => resolve());
    line.resume();
  });
}
