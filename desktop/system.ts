import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type {
  Notification as ElectronNotification,
  NativeImage,
  NotificationConstructorOptions,
  Shell,
} from 'electron';
import { makeEvent } from './event';

const OPEN_LIMIT_MS = 2_000;

/** A notification of the desktop, where "notify-send" is installed. */
export class Notification
  extends EventEmitter
  implements Pick<ElectronNotification, 'show' | 'close'>
{
  static isSupported(): boolean {
    return isInstalled('notify-send');
  }

  #child: ChildProcess | undefined;

  constructor(readonly options: NotificationConstructorOptions = {}) {
    super();
  }

  show(): void {
    const { title = '', body = '' } = this.options;
    // It ends when the notification is gone, and names the action when it was clicked.
    const child = spawn('notify-send', ['--action=default=', '--', title, body], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    this.#child = child;
    child.on('error', () => {});
    // Without a desktop that shows it.
    child.on('exit', (code) => code && this.emit('failed', makeEvent({}), 'notify-send failed'));
    child.stdout.on('data', (action) => {
      if (String(action).trim() === 'default') this.emit('click');
    });
  }

  /** Interrupted, it takes its notification away. */
  close(): void {
    this.#child?.kill('SIGINT');
  }
}

export const shell: Pick<Shell, 'openExternal' | 'openPath'> = {
  async openExternal(url) {
    if (!(await open(url))) throw new Error('No application opens this link');
  },
  openPath: async (path) => ((await open(path)) ? '' : 'No application opens this folder'),
};

/** Tells when the computer wakes up, which nothing reports here. */
export const powerMonitor = new EventEmitter();

export const nativeImage = {
  createEmpty: () => ({ isEmpty: () => true }) as NativeImage,
};

async function open(target: string): Promise<boolean> {
  const child = spawn('xdg-open', [target], { stdio: 'ignore', detached: true });
  const ended = once(child, 'exit').then(
    ([code]) => code === 0,
    () => false,
  );
  // Some desktops keep it running for as long as the program that it has started.
  return Promise.race([ended, setTimeout(OPEN_LIMIT_MS, true)]);
}

function isInstalled(program: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}
