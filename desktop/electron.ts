// What the host gets when it imports "electron" and Electron itself can't be installed.
export { app } from './app';
export { clipboard } from './clipboard';
export { dialog } from './dialog';
export { desktopCapturer } from './display-capture';
export { ipcMain } from './ipc';
export { net, session } from './net';
export { safeStorage } from './safe-storage';
export { screen } from './screen';
export { Notification, nativeImage, powerMonitor, shell } from './system';
export { Menu, Tray } from './tray';
export { BrowserWindow, webContents } from './window';
