import { getBridge } from '../../bridge/bridge';
import { createTimers } from '../../media/peer/timers';
import { createPlatform } from '../../platform/services';
import { tellAtDesk, useDeskState } from '../state';
import { type DeskMessage, isClipSendable } from './messages';

const POLL_MS = 1_000;

/**
 * While one side moves the other's pointer, a text that is copied on either can be pasted on both. At no
 * other time does anything copied leave: it may be a password.
 */
export function shareClipboard(life: AbortSignal, send: (message: DeskMessage) => boolean) {
  const { clipboardReadText: read, clipboardWriteText: write } = getBridge();
  const timers = createTimers(life);
  /** What both have; null before this side's has been read. */
  let known: string | null = null;

  const isOn = () => !life.aborted && useDeskState.getState().control === 'on';
  const canLook = read !== undefined && write !== undefined;

  async function look(): Promise<void> {
    const before = known;
    const text = await read?.().then(plain, () => null);
    if (!isOn()) return;
    timers.start('poll', POLL_MS, () => void look());
    // Something has come from the other side meanwhile.
    if (text == null || text === before || known !== before) return;
    known = text;
    if (before !== null && text) tell(text);
  }

  function tell(text: string): void {
    const hasLeft = isClipSendable(text) && send({ t: 'clip', text });
    tellAtDesk(
      hasLeft
        ? 'Скопированный текст передан – там его можно вставлять'
        : 'Скопированный текст слишком длинный и не передан',
    );
  }

  const stop = useDeskState.subscribe(({ control }, before) => {
    if (control === before.control) return;
    timers.stop('poll');
    known = null;
    if (canLook && control === 'on') void look();
  });
  life.addEventListener('abort', stop);

  /** What has been copied on the other side. */
  async function take(text: string): Promise<void> {
    if (!isOn()) return;
    known = null;
    const isThere = write
      ? await write(text).catch(() => false)
      : (await createPlatform().clipboard.writeText(text)).ok;
    if (!isOn()) return;
    // While another program holds the clipboard, an older text stays there. That is nothing new, either.
    known = null;
    if (canLook) void look();
    tellAtDesk(
      isThere
        ? 'Буфер обмена пришёл – можно вставлять'
        : 'Буфер пришёл, но вставить его сюда не вышло',
    );
  }

  return {
    take,
    /** The user comes from another window, and may paste at once. */
    hurry: () => void (canLook && isOn() && look()),
  };
}

/** Some systems give a text back with other line breaks. */
function plain(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
