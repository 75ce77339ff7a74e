const QUIT_FLUSH_WAIT_MS = 4000;

interface QuitOptions<Window> {
  /** Every window that is still open. */
  windows: () => Window[];
  /** Asks a window's page to write everything pending. */
  requestFlush: (window: Window) => void;
  /** Closes a window whose page doesn't answer any more. */
  abandon: (window: Window) => void;
  /** Ends when the host's own writes are on the disk. */
  settled: () => Promise<unknown>;
  quit: () => void;
  log: (text: string) => void;
}

/**
 * Before the application ends, its pages may write what they still hold. The first quit is
 * cancelled for that, and a second one goes through once a page has answered or the time is up.
 */
export function createQuit<Window>(options: QuitOptions<Window>) {
  const { windows, requestFlush, abandon, settled, quit, log } = options;
  let phase: 'running' | 'flushing' | 'flushed' = 'running';
  let late: ReturnType<typeof setTimeout>;

  function finish(reason: string): void {
    if (phase !== 'flushing') return;
    phase = 'flushed';
    clearTimeout(late);
    log(`выход: дозапись ${reason}`);
    quit();
  }

  return {
    /** From the first request to quit on. */
    isQuitting: () => phase !== 'running',
    /** Before that, a closed window would take unwritten data with it. */
    mayClose: () => phase === 'flushed',

    handleBeforeQuit(event: { preventDefault(): void }): void {
      if (phase === 'flushed') return;
      const open = windows();
      if (phase === 'running' && open.length === 0) {
        phase = 'flushed';
        return;
      }
      event.preventDefault();
      // Asked again while the pages write: the end comes anyway.
      if (phase === 'flushing') return;
      phase = 'flushing';
      log('выход: прошу страницу дописать');
      late = setTimeout(() => {
        for (const window of windows()) abandon(window);
        finish('не дождались, выходим');
      }, QUIT_FLUSH_WAIT_MS);
      for (const window of open) requestFlush(window);
    },

    async handleFlushDone(): Promise<void> {
      if (phase !== 'flushing') return;
      await settled();
      finish('завершена');
    },
  };
}
