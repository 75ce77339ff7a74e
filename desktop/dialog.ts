import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Dialog, SaveDialogOptions, SaveDialogReturnValue } from 'electron';
import { app } from './app';
import { BrowserWindow } from './window';

/** Asks in the window itself, whose page stands still meanwhile. */
export const dialog = {
  async showSaveDialog(...args: unknown[]): Promise<SaveDialogReturnValue> {
    const { title = 'Save', defaultPath = '', properties } = args.at(-1) as SaveDialogOptions;
    const window = args.length > 1 ? (args[0] as BrowserWindow) : BrowserWindow.getAllWindows()[0];
    const folder = app.getPath('downloads');
    let path = resolve(folder, defaultPath);
    for (;;) {
      const answer = await window?.contents.ask('prompt', title, path);
      if (typeof answer !== 'string' || answer.trim() === '')
        return { canceled: true, filePath: '' };
      path = resolve(folder, answer.trim());
      const isTaken = properties?.includes('showOverwriteConfirmation') && existsSync(path);
      if (!isTaken || (await window?.contents.ask('confirm', `Replace ${path}?`))) {
        return { canceled: false, filePath: path };
      }
    }
  },
} as Pick<Dialog, 'showSaveDialog'>;
