import type { Done, UpdateState } from './bridge';
import { createUpdateRetry } from './update-retry';

export interface Release {
  version: string;
  /** What is new in it. */
  notes?: string;
}

export interface UpdateProgress {
  percent: number;
  bytesPerSecond: number;
}

/** Every failure is told once, by the call that it ends, in words for the user. */
export interface UpdateService {
  /** The newer version that the publisher offers, or null. */
  check(): Promise<Release | null>;
  /** Fetches what the last check has found, and makes sure that it is the publisher's. */
  download(onProgress: (progress: UpdateProgress) => void): Promise<void>;
}

/** What is offered can't be installed, however often it is fetched. Its message is for the user. */
export class UnusableRelease extends Error {}

interface CycleOptions {
  service: UpdateService;
  publish: (state: UpdateState) => void;
  /** Calls back when the network returns, until the returned function is called. */
  watchNetwork: (onReturn: () => void) => () => void;
  /** Whether a download may begin by itself. What the user has just asked for always does. */
  isUnmetered?: () => boolean;
  log: (text: string) => void;
}

/** From the check to a downloaded version: the same for every application that replaces itself. */
export function createUpdateCycle(options: CycleOptions) {
  const { service, watchNetwork, isUnmetered = () => true, log } = options;
  let updateState: UpdateState = { status: 'idle' };
  let checking: Promise<Done> | null = null;
  let downloading: Promise<Done> | null = null;
  /** What the last check has found. */
  let offered: Release | null = null;
  /** The user asked for the download, and it goes on by itself after every failure. */
  let downloadWanted = false;
  let downloadedVersion: string | null = null;

  const retry = createUpdateRetry({ check, watchNetwork, log });

  function publish(state: UpdateState): void {
    updateState = state;
    options.publish(state);
  }

  function report(error: unknown, later: (minutes: number) => string = retryNote): Done {
    const message = error instanceof Error ? error.message : String(error);
    log(`ошибка ${message}`);
    if (error instanceof UnusableRelease) {
      offered = null;
      downloadWanted = false;
      retry.end();
      publish({ status: 'error', message });
    } else {
      publish({ status: 'error', message: `${message}. ${later(retry.schedule())}` });
    }
    return { ok: false, error: message };
  }

  async function check(): Promise<Done> {
    if (downloading) return { ok: true };
    if (downloadedVersion !== null) {
      if (updateState.status !== 'ready') publish({ status: 'ready', version: downloadedVersion });
      return { ok: true };
    }
    checking ??= askService().finally(() => {
      checking = null;
    });
    return checking;
  }

  async function askService(): Promise<Done> {
    publish({ status: 'checking' });
    try {
      offered = await service.check();
    } catch (error) {
      return report(error);
    }
    if (!offered) {
      downloadWanted = false;
      retry.end();
      publish({ status: 'none' });
      return { ok: true };
    }
    log(`есть версия ${offered.version}`);
    // Whoever waits for the download has seen it fail: the next failure has to wait longer.
    if (downloadWanted) retry.cancel();
    else retry.end();
    publish({ status: 'available', ...offered });
    if (downloadWanted && isUnmetered()) void fetchUpdate(offered);
    return { ok: true };
  }

  async function download(): Promise<Done> {
    downloadWanted = true;
    if (checking || !offered) {
      const checked = await check();
      if (!checked.ok) return checked;
    }
    if (downloadedVersion !== null) return { ok: true };
    if (!offered) return { ok: false, error: 'Установлена последняя версия' };
    return fetchUpdate(offered);
  }

  function fetchUpdate(release: Release): Promise<Done> {
    downloading ??= runDownload(release).finally(() => {
      downloading = null;
    });
    return downloading;
  }

  async function runDownload({ version }: Release): Promise<Done> {
    const show = (percent: number, speed: number) =>
      publish({ status: 'downloading', version, percent, speed });
    try {
      show(0, 0);
      await service.download(({ percent, bytesPerSecond }) =>
        show(Math.round(percent), Math.round(bytesPerSecond / 1024)),
      );
    } catch (error) {
      return report(error, isUnmetered() ? retryNote : () => 'Докачаем сами, когда будет Wi-Fi');
    }
    log(`скачано ${version}`);
    downloadWanted = false;
    downloadedVersion = version;
    retry.end();
    publish({ status: 'ready', version });
    return { ok: true };
  }

  return {
    retry,
    publish,
    check,
    download,
    state: () => updateState,
    isDownloadWanted: () => downloadWanted,
    /** The version that only has to be installed, or null. */
    downloaded: () => downloadedVersion,
    /** What was downloaded is gone, or must not be installed any more. */
    forgetDownload(): void {
      downloadedVersion = null;
    },
  };
}

const retryNote = (minutes: number) => `Повторим сами через ${minutes} мин`;
