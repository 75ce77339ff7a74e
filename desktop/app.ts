import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { App, LoginItemSettings } from 'electron';
import { version } from '../package.json';
import { closeBrowser } from './browser';
import { makeEvent } from './event';
import { takeLock } from './instance-lock';

type Members =
  | 'commandLine'
  | 'disableHardwareAcceleration'
  | 'getAppPath'
  | 'getLoginItemSettings'
  | 'getName'
  | 'getPath'
  | 'getVersion'
  | 'isPackaged'
  | 'quit'
  | 'relaunch'
  | 'requestSingleInstanceLock'
  | 'resolveProxy'
  | 'setAppUserModelId'
  | 'setLoginItemSettings'
  | 'setName'
  | 'setPath'
  | 'whenReady';

interface Closable {
  close(): void;
  isDestroyed(): boolean;
}

class Application extends EventEmitter implements Pick<App, Members> {
  readonly isPackaged = Boolean(process.env.ELECTRON_FORCE_IS_PACKAGED);
  readonly windows = new Set<Closable>();
  readonly #paths = new Map<string, string>();
  readonly #flags = process.argv.slice(2).filter((argument) => argument.startsWith('--'));
  #name = 'Electron';
  #ready: Promise<void> | null = null;
  #isQuitting = false;
  #opensAtLogin = false;
  #relaunchArgs: string[] | null = null;
  /** The running copy has been told of this second launch. */
  #told: Promise<void> = Promise.resolve();

  whenReady(): Promise<void> {
    this.#ready ??= this.#start();
    return this.#ready;
  }

  async #start(): Promise<void> {
    // Without a window nothing else would keep the process.
    setInterval(() => {}, 2 ** 30);
    // Electron reports a failure that nobody handled and goes on.
    process.on('unhandledRejection', (error) => console.error(error));
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => this.quit());
    await setImmediate();
  }

  setName(name: string): void {
    this.#name = name;
  }

  getName = (): string => this.#name;
  getVersion = (): string => version;
  getAppPath = (): string => process.cwd();

  getPath(name: Parameters<App['getPath']>[0]): string {
    const set = this.#paths.get(name);
    if (set) return set;
    const settings = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
    if (name === 'home') return homedir();
    if (name === 'temp') return tmpdir();
    if (name === 'exe') return process.execPath;
    if (name === 'appData') return settings;
    if (name === 'userData') return join(settings, this.#name);
    if (name === 'documents') return userFolder(settings, 'DOCUMENTS', 'Documents');
    if (name === 'downloads') return userFolder(settings, 'DOWNLOAD', 'Downloads');
    throw new Error(`Failed to get '${name}' path`);
  }

  setPath(name: string, path: string): void {
    if (!existsSync(path)) throw new Error(`Failed to set path: '${path}' does not exist`);
    this.#paths.set(name, path);
  }

  readonly commandLine = {
    appendSwitch: (name: string, value = '') => {
      this.#flags.push(value ? `--${name}=${value}` : `--${name}`);
    },
  } as App['commandLine'];

  disableHardwareAcceleration(): void {
    this.#flags.push('--disable-gpu');
  }

  /** What Chromium is started with: as in Electron, its flags are given to the application. */
  surroundings() {
    return { folder: this.getPath('userData'), flags: this.#flags };
  }

  requestSingleInstanceLock(): boolean {
    const lock = takeLock(this.getPath('userData'), process.argv, (argv) =>
      this.emit('second-instance', makeEvent({}), argv, '', null),
    );
    this.#told = lock.told;
    return lock.isMine;
  }

  // A task bar with application ids exists only on Windows.
  setAppUserModelId(): void {}

  // The connections of this process go straight to their servers.
  resolveProxy = async (): Promise<string> => 'DIRECT';

  // Nothing is registered to start with the system from here, only remembered.
  setLoginItemSettings({ openAtLogin = false }: { openAtLogin?: boolean }): void {
    this.#opensAtLogin = openAtLogin;
  }
  getLoginItemSettings = (): LoginItemSettings => ({
    openAtLogin: this.#opensAtLogin,
    wasOpenedAtLogin: false,
    status: 'not-registered',
    executableWillLaunchAtLogin: false,
    launchItems: [],
  });

  quit(): void {
    if (this.#isQuitting) return;
    const event = makeEvent({});
    this.emit('before-quit', event);
    if (event.defaultPrevented) return;
    this.#isQuitting = true;
    if (this.windows.size === 0) void this.#end();
    for (const window of [...this.windows]) window.close();
  }

  /** Once this process has ended. */
  relaunch({ args = process.argv.slice(1) }: { args?: string[] } = {}): void {
    this.#relaunchArgs = args;
  }

  /** A window refused to close, and with it the quit has ended. */
  stayOpen(): void {
    this.#isQuitting = false;
  }

  forget(window: Closable): void {
    this.windows.delete(window);
    if (this.windows.size > 0) return;
    if (this.#isQuitting) void this.#end();
    else if (!this.emit('window-all-closed')) this.quit();
  }

  async #end(): Promise<void> {
    const event = makeEvent({});
    this.emit('will-quit', event);
    if (event.defaultPrevented) return;
    this.emit('quit', makeEvent({}), 0);
    await Promise.all([closeBrowser(), this.#told]);
    if (this.#relaunchArgs) {
      // This process gives its locks back before that one can ask for them.
      const options = { detached: true, stdio: 'inherit' } as const;
      spawn(process.execPath, this.#relaunchArgs, options).unref();
    }
    process.exit(0);
  }
}

// What the installer puts beside the application.
Object.assign(process, { resourcesPath: join(import.meta.dirname, '..', 'resources') });

export const app = new Application();

/** Desktops keep the names of the user's folders in one file; they differ with the language. */
function userFolder(settings: string, kind: string, usualName: string): string {
  try {
    const names = readFileSync(join(settings, 'user-dirs.dirs'), 'utf8');
    const [, path] = new RegExp(`^XDG_${kind}_DIR="(.+)"$`, 'm').exec(names) ?? [];
    if (path) return path.replace('$HOME', homedir());
  } catch {
    // Without a desktop there is no such file.
  }
  return join(homedir(), usualName);
}
