/*
 * Asks the publisher's folder for the newest release, downloads its package and hands the stored
 * file to the phone's installer. The three steps build on each other through two variables in the
 * closure: a check leaves the chosen file name and digest for the download, and the download
 * leaves the path for the installation. Errors are turned into text for the user, and
 * UnusableRelease marks those that another try would not cure.
 */
import type { AppPlugin } from '@capacitor/app';
import type { ApkInstallerService } from '../../bridge/phone-plugins';
import { abortable } from '../../common/abortable';
import { UnusableRelease, type UpdateService } from '../../common/update-cycle';
import { appLog } from '../log';
import { choosePackage, readApkManifest } from './manifest';

const MANIFEST_LIMIT_MS = 60_000;
/** What the phone finds wrong with a package, and would again an hour later. */
const REFUSED_PACKAGES = {
  wrong_digest: 'Обновление пришло повреждённым',
  foreign_package: 'Обновление подписано не издателем',
};

interface ServiceOptions {
  installer: ApkInstallerService;
  app: Pick<AppPlugin, 'getInfo'>;
  /** Where the publisher puts the manifest and the packages; ends in a slash. */
  folderUrl: string;
}

interface ApkService extends UpdateService {
  /** Hands over to the system's installer. */
  install(options: { mayAsk: boolean }): Promise<unknown>;
}

/** Finds and fetches new packages of this app. */
export function createApkService({ installer, app, folderUrl }: ServiceOptions): ApkService {
  let found: ReturnType<typeof choosePackage> | null = null;
  let path = '';

  async function findRelease() {
    // The time makes each address new, so no cache can answer with an old manifest.
    const url = `${folderUrl}latest.json?t=${Date.now()}`;
    const limit = AbortSignal.timeout(MANIFEST_LIMIT_MS);
    const { body } = await abortable(installer.httpGet({ url }), limit);
    const manifest = readApkManifest(String(body));
    const { version, versionCode, notes } = manifest;
    const local = Number((await app.getInfo()).build);
    appLog.info('app', 'android check', { remote: versionCode, local, version });
    // An equal code is no update either: 6013 offered to build 6013 gives null.
    if (versionCode <= local) return null;
    // Chosen before the release is announced, so one without a package or checksum fails the check
    // instead of the later download.
    found = choosePackage(manifest);
    return { version, notes };
  }

  return {
    async check() {
      try {
        return await findRelease();
      } catch (error) {
        appLog.warn('app', 'android check failed', error);
        if (error instanceof UnusableRelease) throw error;
        throw new Error(`Сервер обновлений недоступен: ${reasonOf(error)}`);
      }
    },

    async download(onProgress) {
      if (!found) throw new UnusableRelease('В манифесте нет APK');
      const { fileName, sha256 } = found;
      const startedAt = performance.now();
      let isOver = false;
      const listening = installer.addListener('downloadProgress', ({ received, percent }) => {
        const seconds = (performance.now() - startedAt) / 1000;
        // At zero elapsed seconds the speed is 0 instead of a division by zero; 204800 bytes after
        // 2 seconds give 102400.
        if (!isOver) onProgress({ percent, bytesPerSecond: seconds && received / seconds });
      });
      // Without it the download goes on unseen.
      listening.catch((error) => appLog.warn('app', 'android download progress failed', error));
      try {
        const url = folderUrl + encodeURIComponent(fileName);
        const stored = await installer.download({ url, sha256 });
        path = stored.path;
        appLog.info('app', 'apk downloaded', stored);
      } catch (error) {
        appLog.error('app', 'android download failed', error);
        const reason = reasonOf(error);
        // The code may stand amid other text, as in "foreign_package: another certificate", so it
        // is searched for and not compared.
        for (const [code, text] of Object.entries(REFUSED_PACKAGES)) {
          if (reason.includes(code)) throw new UnusableRelease(text);
        }
        throw new Error(`Не удалось скачать: ${reason}`);
      } finally {
        // Removing the listener takes a while, and progress that still arrives must not follow the
        // end of the download.
        isOver = true;
        listening.then((listener) => listener.remove()).catch(() => undefined);
      }
    },

    install: (options) => installer.install({ path, ...options }),
  };
}

function reasonOf(error: unknown): string {
  if (error instanceof DOMException && error.name === 'TimeoutError') return 'не отвечает';
  return error instanceof Error ? error.message : String(error);
}
