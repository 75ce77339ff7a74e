import { BrowserWindow, dialog } from 'electron';

/** Asks the user where a file is to go; null when it is to go nowhere. */
export async function chooseSavePath(
  suggestedName: string,
  mainWindow: BrowserWindow | null,
): Promise<string | null> {
  const window = BrowserWindow.getFocusedWindow() ?? mainWindow;
  const options: Electron.SaveDialogOptions = {
    title: 'Сохранить файл',
    defaultPath: suggestedName,
    filters: [{ name: 'Все файлы', extensions: ['*'] }],
    // Only Linux needs to be told.
    properties: ['showOverwriteConfirmation'],
  };
  const { canceled, filePath } = await (window
    ? dialog.showSaveDialog(window, options)
    : dialog.showSaveDialog(options));
  return canceled || !filePath ? null : filePath;
}
