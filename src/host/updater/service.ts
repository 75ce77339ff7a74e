import { existsSync } from 'node:fs';
import type { AppUpdater } from 'electron-updater';
import type { ProviderRuntimeOptions } from 'electron-updater/out/providers/Provider';
import type { UpdateProgress, UpdateService } from '../../common/update-cycle';
import { TooLarge } from '../net/download';
import { createPlatformClient, type PlatformRequest } from '../net/http-clients';
import { readFeed } from './feed';
import { keepingProgram } from './installing';
import { demandPublisher, UntrustedRelease } from './publisher';

/** A download that gets nowhere for so long has ended without anybody saying so. */
const SILENCE_LIMIT_MS = 5 * 60_000;
const SILENT = 'Сервер обновлений не отвечает';
const DAMAGED = 'Обновление пришло повреждённым';

export interface InstallingService extends UpdateService {
  /** Whether the downloaded file is still there. */
  isDownloaded(): boolean;
  /**
   * Hands over to the installer, which waits for the end of this process. False when that is known
   * to have failed; on Windows nobody hears whether the installer has begun.
   */
  install(isRestart: boolean): boolean;
}

interface ServiceOptions {
  url: string;
  publisherKey: string;
  request: PlatformRequest;
  log: (text: string) => void;
}

/** Elsewhere the system's own tools keep the application current. */
export function canInstallUpdates(): boolean {
  return process.platform === 'win32' || process.env.APPIMAGE !== undefined;
}

export function createUpdateService(options: ServiceOptions): InstallingService {
  let updater: ReturnType<typeof makeUpdater> | null = null;
  let install: ((isRestart: boolean) => boolean) | null = null;
  let files: string[] = [];
  /** What the publisher says of the largest file. */
  let mostBytes = 0;

  return {
    async check() {
      try {
        updater ??= makeUpdater(options);
        const found = await (await updater).checkForUpdates();
        if (!found?.isUpdateAvailable) return null;
        const { version, files: offered } = found.updateInfo;
        mostBytes = Math.max(...offered.map(({ size = Number.POSITIVE_INFINITY }) => size));
        return { version };
      } catch (error) {
        throw new Error(reasonOf(error));
      }
    },

    async download(onProgress) {
      const { CancellationToken } = await import('electron-updater');
      const token = new CancellationToken();
      const silence = setTimeout(() => token.cancel(), SILENCE_LIMIT_MS);
      let isTooLarge = false;
      const hear = (progress: UpdateProgress & { transferred: number }) => {
        silence.refresh();
        // Its digest would prove wrong as well, but only at the end, and it may have none.
        isTooLarge = progress.transferred > mostBytes;
        if (isTooLarge) token.cancel();
        else onProgress(progress);
      };
      updater ??= makeUpdater(options);
      const made = await updater;
      made.on('download-progress', hear);
      try {
        files = await made.downloadUpdate(token);
        install = (isRestart) =>
          keepingProgram(process.env.APPIMAGE, () => made.install(true, isRestart));
      } catch (error) {
        if (isTooLarge) throw new Error(DAMAGED);
        throw new Error(token.cancelled ? SILENT : reasonOf(error));
      } finally {
        clearTimeout(silence);
        made.off('download-progress', hear);
      }
    },

    isDownloaded: () => files.length > 0 && files.every((file) => existsSync(file)),
    install: (isRestart) => install?.(isRestart) ?? false,
  };
}

/** Loaded only when it is needed: the window opens sooner. */
async function makeUpdater({ url, publisherKey, request, log }: ServiceOptions) {
  const { AppImageUpdater, NsisUpdater } = await import('electron-updater');
  const { GenericProvider } = await import('electron-updater/out/providers/GenericProvider');
  const client = createPlatformClient(request);
  class Feed extends GenericProvider {
    constructor(_options: unknown, owner: AppUpdater, runtime: ProviderRuntimeOptions) {
      super({ provider: 'generic', url }, owner, runtime);
    }
    protected override httpRequest({ href }: URL): Promise<string> {
      return readFeed(client, href);
    }
  }
  const updater = process.platform === 'win32' ? new NsisUpdater() : new AppImageUpdater();
  updater.logger = {
    info: log,
    warn: (text) => log(`WARN ${text}`),
    error: (text) => log(`ERR ${text}`),
  };
  updater.setFeedURL({ provider: 'custom', updateProvider: Feed });
  updater.autoDownload = false;
  // It is installed at the end of every quit, and by nobody else.
  updater.autoInstallOnAppQuit = false;
  updater.disableWebInstaller = true;
  // A release goes to everybody at once, so no server needs to tell the devices apart.
  updater.requestHeaders = { 'x-user-staging-id': '0' };
  // Asked before a release is remembered as the one to download.
  const isForThisSystem = updater.isUpdateSupported;
  updater.isUpdateSupported = (release) => {
    demandPublisher(release, publisherKey);
    return isForThisSystem(release);
  };
  return updater;
}

const isTimeout = (error: unknown) => error instanceof Error && error.name === 'TimeoutError';

/** The log has the details. */
function reasonOf(error: unknown): string {
  if (error instanceof UntrustedRelease) return error.message;
  if (isTimeout(error)) return SILENT;
  const { code = '', message = '' } = error as { code?: string; message?: string };
  if (code === 'ERR_CHECKSUM_MISMATCH') return DAMAGED;
  if (code === 'ERR_UPDATER_INVALID_SIGNATURE') return 'Обновление подписано не издателем';
  if (/^E(NOSPC|ACCES|PERM|ROFS|BUSY)$/.test(code)) return 'Обновление не записать на диск';
  if (
    error instanceof TooLarge ||
    /^(HTTP_ERROR_|ERR_UPDATER_)/.test(code) ||
    / status \d{3}/.test(message)
  ) {
    return 'Сервер обновлений отвечает ошибкой';
  }
  return 'Сервер обновлений недоступен';
}
