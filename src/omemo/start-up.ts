import { growingPauseMs } from '../common/retry-delay';
import { showToast } from '../kit/toast';
import { errorText, Failure } from '../platform/failure';
import { appLog } from '../platform/log';
import { runSteps } from '../platform/steps';
import {
  askToReplaceKeys,
  type BackupChoice,
  BackupGateTimeout,
  closeBackupGate,
  useBackupGate,
  waitBackupChoice,
} from './backup-gate';
import type { DeviceLists } from './device-lists';
import { KeysLocked, KeysUnreadable } from './key-trouble';
import type { Login, OperationGuard, Surroundings } from './login';
import { omemoPlan } from './plan';
import type { Publication } from './publication';
import type { Sessions } from './sessions';

const RETRY_PAUSES = { firstMs: 2_000, longestMs: 2 * 60_000 };
/** How long messages wait for the keys: the user may have to say first where these come from. */
const WAIT_FOR_KEYS_MS = 120_000;
/** So long after its last message a second device with the same keys counts as there. */
const TWIN_STAYS_MS = 10 * 60_000;

export type StartUp = ReturnType<typeof createStartUp>;

/** Brings up this device's keys and publishes them. Nothing is encrypted before that. */
export function createStartUp(
  login: Login,
  { keys, showProblem }: Pick<Surroundings, 'keys' | 'showProblem'>,
  {
    lists,
    publication,
    sessions,
  }: { lists: DeviceLists; publication: Publication; sessions: Sessions },
) {
  const { account } = login;
  let isReady = false;
  let running: { guard: OperationGuard; done: Promise<void> } | null = null;
  let choice: BackupChoice | null = null;
  let retryTimer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;
  let hasProblem = false;
  let twinTimer: ReturnType<typeof setTimeout> | undefined;
  let waitForKeys: { end(): void; over: Promise<void> } | null = null;
  let stopLooking = () => {};

  function begin(): Promise<void> {
    clearTimeout(retryTimer);
    stopLooking();
    waitForKeys ??= createWait(WAIT_FOR_KEYS_MS);
    const guard = login.captureOperation();
    const done = bringUp(guard).catch((error) => {
      if (running?.guard === guard && guard.current()) handleFailure(error);
      throw error;
    });
    running = { guard, done };
    return done;
  }

  async function bringUp(guard: OperationGuard): Promise<void> {
    appLog.marker('OMEMO_WORKER_INIT');
    if (!(await keys.workerPing())) throw new Error('OMEMO worker unavailable');
    guard.check();
    while (choice !== 'new' && !(await keys.workerGetFingerprint(account))) {
      guard.check();
      choice = await askForKeys();
      appLog.info('omemo', 'backup gate answered', { choice });
    }
    guard.check();
    closeBackupGate(account);
    const { deviceId } = await keys.workerEnsureIdentity(account);
    guard.check();
    login.deviceId = deviceId;
    // Before anything is opened: whoever wrote first in this device's name would pass for it.
    await sessions.ensureSession(account, deviceId);
    guard.check();
    endWait();
    void runSteps(omemoPlan.keysReady);
    await publication.publishBundleAndDevices();
    isReady = true;
    failures = 0;
    endProblem();
    appLog.marker('OMEMO_READY', { deviceId });
    publication.publishAgain();
  }

  function endProblem(): void {
    clearTimeout(twinTimer);
    if (hasProblem) showProblem(null);
    hasProblem = false;
  }

  async function askForKeys(): Promise<BackupChoice> {
    // An account without any device has no keys anywhere, and the question says so.
    void lists.fetchDeviceList(account);
    try {
      return await waitBackupChoice(account);
    } catch (error) {
      if (!(error instanceof BackupGateTimeout)) throw error;
      void error.lateChoice.then((late) => {
        choice = late;
        beginAgain();
      });
      throw new Failure('keys_undecided');
    }
  }

  function handleFailure(error: Error): void {
    appLog.error('omemo', 'init failed - encrypted sends stay queued', error);
    running = null;
    const isLocked = error instanceof KeysLocked;
    // The open question explains itself, and its answer begins again.
    const isAsked = useBackupGate.getState().gate?.isUnreadable === false;
    if (isLocked || isAsked) endWait();
    if (isAsked) return;
    hasProblem = true;
    // The keys may be fine, and the server doesn't take them.
    showProblem(errorText(error instanceof Failure ? error : new Failure('keys_unreadable')));
    if (isLocked && error.code === 'keys_in_other_tab') {
      // A tab that nobody looks at must not take the keys from one that is only loading again. And
      // who comes from a tab that is closing comes before it has let them go.
      stopLooking = onNextLook(() => {
        retryTimer = setTimeout(beginAgain, RETRY_PAUSES.firstMs);
      });
    }
    if (isLocked) return;
    failures += 1;
    const pauseMs = growingPauseMs(RETRY_PAUSES, failures);
    if (error instanceof KeysUnreadable && failures > 1) {
      // Whoever waits for a message should see at least that it has come.
      endWait();
      // A cloud folder may take its time to fetch the file.
      if (error.isDamaged || pauseMs === RETRY_PAUSES.longestMs) offerNewKeys();
    }
    retryTimer = setTimeout(beginAgain, pauseMs);
  }

  /** Only the user can give the old keys up. Until then they are tried again and again. */
  function offerNewKeys(): void {
    if (useBackupGate.getState().gate) return;
    void askToReplaceKeys(account).then(async (answer) => {
      // They may be coming back at this very moment.
      await running?.done.catch(() => {});
      if (isReady || login.isOver) return;
      clearTimeout(retryTimer);
      try {
        if (answer === 'new') await keys.setKeysAside(account);
        choice = answer;
        beginAgain();
      } catch (error) {
        appLog.error('omemo', 'keys not set aside', error);
        // Perhaps because they can be read again.
        beginAgain(() => showToast('Файл с ключами занят. Попробуйте ещё раз чуть позже.'));
      }
    });
  }

  /** Not without a line: the next session starts by itself. */
  function beginAgain(onFailure = () => {}): void {
    if (login.isOver || !login.captureOperation().client) return;
    // A failure has been logged, and has set the next try.
    begin().catch(onFailure);
  }

  function restart(): Promise<void> {
    isReady = false;
    void keys.resetWorker();
    return begin();
  }

  /** The same after a change of the keys; from this moment on nothing is encrypted with the old ones. */
  function restartWith(change: () => Promise<void>): Promise<void> {
    isReady = false;
    const earlier = running?.done.catch(() => {});
    const done = (async () => {
      // Otherwise it would end in the middle of the change, and allow everything again.
      await earlier;
      isReady = false;
      await change().catch((error) => appLog.warn('omemo', 'keys not changed', error));
      await restart();
    })();
    running = { guard: login.captureOperation(), done };
    return done;
  }

  function endWait(): void {
    waitForKeys?.end();
    waitForKeys = null;
  }

  return {
    isReady: () => isReady,

    /** Waits for the start that runs now. */
    async whenReady(): Promise<boolean> {
      await running?.done.catch(() => {});
      return isReady;
    },

    /** Starts, or joins what runs already. A session that comes back changes nothing of the keys. */
    start(): Promise<void> {
      if (isReady) {
        publication.resume();
        return Promise.resolve();
      }
      return running?.guard.current() ? running.done : begin();
    },

    /** Other keys have taken the place of the old ones. */
    restart,
    restartWith,

    /** The keys have been damaged while they were in use: from now on nothing can be done. */
    noteUnreadable(error: unknown): void {
      if (!isReady || !(error instanceof KeysUnreadable)) return;
      login.deviceId = null;
      restart().catch(() => {});
    },

    /** Whether there are keys to open messages with; what comes while they are loaded waits. */
    async hasKeys(): Promise<boolean> {
      await waitForKeys?.over;
      return login.deviceId !== null;
    },

    stop(): void {
      isReady = false;
      clearTimeout(retryTimer);
      stopLooking();
      endWait();
      endProblem();
    },

    /**
     * Another device writes with the keys of this one, as after a move. Both begin sessions with the
     * same people, and each makes the other's useless.
     */
    noteTwin(): void {
      if (!isReady) return;
      appLog.warn('omemo', 'another device has the same keys');
      clearTimeout(twinTimer);
      hasProblem = true;
      showProblem(errorText(new Failure('keys_on_two_devices')));
      twinTimer = setTimeout(() => isReady && endProblem(), TWIN_STAYS_MS);
    },
  };
}

function createWait(limitMs: number) {
  let end = () => {};
  const over = new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, limitMs);
    end = () => {
      clearTimeout(timer);
      resolve();
    };
  });
  return { over, end };
}

/** Calls back once, when the user comes back to this page. Returns the end of it. */
function onNextLook(callback: () => void): () => void {
  const watch = new AbortController();
  const look = () => {
    if (document.visibilityState === 'hidden') return;
    watch.abort();
    callback();
  };
  window.addEventListener('focus', look, { signal: watch.signal });
  document.addEventListener('visibilitychange', look, { signal: watch.signal });
  return () => watch.abort();
}
