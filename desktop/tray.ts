import { EventEmitter } from 'node:events';
import { createInterface } from 'node:readline';
import type {
  Menu as ElectronMenu,
  Tray as ElectronTray,
  MenuItem,
  MenuItemConstructorOptions,
} from 'electron';

type Entry = MenuItemConstructorOptions | MenuItem;

export class Menu implements Pick<ElectronMenu, 'popup'> {
  // Windows of this Chromium have no menu bar.
  static setApplicationMenu(): void {}

  static buildFromTemplate(entries: Entry[]): ElectronMenu {
    return new Menu(entries) as unknown as ElectronMenu;
  }

  constructor(readonly entries: readonly Entry[]) {}

  popup(): void {}
}

/** The task bar of this desktop has no place for it, so it stands in the terminal. */
export class Tray
  extends EventEmitter
  implements Pick<ElectronTray, 'destroy' | 'setContextMenu' | 'setToolTip'>
{
  readonly #terminal = createInterface({ input: process.stdin });
  #name = '';

  setToolTip(name: string): void {
    this.#name = name;
  }

  setContextMenu(shown: ElectronMenu | null): void {
    const entries = (shown as unknown as Menu | null)?.entries ?? [];
    const choices = entries.filter((entry) => entry.type !== 'separator');
    const list = choices.map((entry, index) => `${index + 1} ${entry.label}`);
    const menu = ['0 show or hide', ...list].join(', ');
    console.log(`Tray menu of ${this.#name}; type a number and press Enter: ${menu}`);
    this.#terminal.removeAllListeners('line').on('line', (line) => {
      if (line.trim() === '0') this.emit('click');
      const click = choices[Number(line) - 1]?.click as (() => void) | undefined;
      click?.();
    });
  }

  destroy(): void {
    this.#terminal.close();
  }
}
