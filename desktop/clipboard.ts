import type { Clipboard } from 'electron';
import { BrowserWindow } from './window';

/** The system's clipboard, which a page of Chromium can reach. */
export const clipboard: Pick<Clipboard, 'readText' | 'writeText'> = {
  readText: async () => String(await run('navigator.clipboard.readText()')),
  async writeText(text) {
    await run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  },
};

/** The page has the focus only for as long as one of them takes, so they wait for each other. */
let last: Promise<unknown> = Promise.resolve();

function run(expression: string): Promise<unknown> {
  const turn = last.then(() => {
    const [window] = BrowserWindow.getAllWindows();
    if (!window) throw new Error('The clipboard needs an open window');
    return window.contents.evaluate(expression);
  });
  last = turn.catch(() => {});
  return turn;
}
