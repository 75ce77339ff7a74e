import { Menu, nativeImage, Tray } from 'electron';
import { findTrayIcon } from './icons';
import type { MainWindow } from './main-window';

interface TrayOptions {
  window: MainWindow;
  show: () => void;
  quit: () => void;
  log: (text: string) => void;
}

/** Keeps the application reachable while its window is hidden. Without a tray it goes on, too. */
export function createTray({ window, show, quit, log }: TrayOptions): Tray | null {
  const icon = findTrayIcon();
  try {
    const tray = new Tray(icon ?? nativeImage.createEmpty());
    tray.setToolTip('OrvantaKinvora');
    tray.setContextMenu(
      Menu.buildFromTemplate([
        { label: 'Открыть OrvantaKinvora', click: show },
        { type: 'separator' },
        { label: 'Выход', click: quit },
      ]),
    );
    tray.on('click', () => {
      const open = window.current();
      if (open?.isVisible() && !open.isMinimized()) open.hide();
      else show();
    });
    log(`tray ready icon=${icon ?? ''}`);
    return tray;
  } catch (error) {
    log(`tray create failed ${error}`);
    return null;
  }
}
