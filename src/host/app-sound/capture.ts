import type { BridgeArguments } from '../../common/bridge';
import type { PageHandlers } from '../serve-bridge';
import { startPowerShell } from '../windows/powershell';
import { hostSystem } from '../windows/system';
import { APP_SOUND_SCRIPT } from './script';

const NOT_FOUND = 3;
const KEPT_CHARACTERS = 400;
/** The script sends silence, too; only an old computer takes long to start it. */
const LOOK_MS = 5_000;
const MOST_SILENT_LOOKS = 4;
/** Four times what can be heard between two looks. More is no sound, and would fill the memory. */
const MOST_BYTES = 4 * 192 * LOOK_MS;

type EndReason = BridgeArguments<'onAppSoundEnd'>[0];

interface AppSoundOptions {
  /** Reaches the page that has asked. */
  tell<Name extends 'onAppSoundPcm' | 'onAppSoundEnd'>(
    page: AbortSignal,
    name: Name,
    ...args: BridgeArguments<Name>
  ): void;
  log: (text: string) => void;
}

/** Hands a page what the music program on this computer plays: one page, and one capture, at a time. */
export function createAppSound({ tell, log }: AppSoundOptions) {
  let running = new AbortController();

  return {
    stop: () => running.abort(),
    handlers: {
      appSoundStart(page) {
        if (hostSystem() !== 'win32') return false;
        running.abort();
        running = new AbortController();
        capture({
          life: AbortSignal.any([page, running.signal]),
          onChunk: (bytes) => tell(page, 'onAppSoundPcm', bytes),
          onEnd(reason, details) {
            log(`app sound: ${reason} ${details}`);
            tell(page, 'onAppSoundEnd', reason);
          },
        });
        return true;
      },
      appSoundStop() {
        running.abort();
        return true;
      },
    } satisfies PageHandlers<'appSoundStart' | 'appSoundStop'>,
  };
}

interface Capture {
  life: AbortSignal;
  onChunk(bytes: Uint8Array): void;
  /** Once, also when nothing could be started. */
  onEnd(reason: EndReason, details: string): void;
}

function capture({ life, onChunk, onEnd }: Capture): void {
  const child = startPowerShell(APP_SOUND_SCRIPT);
  const stop = () => child.kill();
  let said = '';
  let silentLooks = 0;
  let bytesSinceLook = 0;
  // Looks and no deadline, because a computer that has slept isn't late.
  const watch = setInterval(() => {
    silentLooks += 1;
    bytesSinceLook = 0;
    if (silentLooks >= MOST_SILENT_LOOKS) stop();
  }, LOOK_MS);
  life.addEventListener('abort', stop);
  child.stdout.on('data', (bytes: Uint8Array) => {
    silentLooks = 0;
    bytesSinceLook += bytes.length;
    if (bytesSinceLook > MOST_BYTES) stop();
    else if (!life.aborted) onChunk(bytes);
  });
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    said = (said + text).slice(-KEPT_CHARACTERS);
  });
  child.on('error', (error) => {
    said = String(error);
  });
  child.on('close', (code) => {
    clearInterval(watch);
    life.removeEventListener('abort', stop);
    const isMissing = code === NOT_FOUND || said.includes('notfound');
    const reason = isMissing ? 'notfound' : 'failed';
    onEnd(life.aborted ? 'stopped' : reason, `code=${code} ${said.trim()}`);
  });
}
