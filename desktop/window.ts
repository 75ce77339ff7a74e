import { EventEmitter } from 'node:events';
import type {
  BrowserWindowConstructorOptions,
  BrowserWindow as ElectronWindow,
  webContents as electronContents,
  HandlerDetails,
} from 'electron';
import { app } from './app';
import { type OpenedPage, openPage, type Popup } from './browser';
import { Contents } from './contents';
import { makeEvent } from './event';

type Members =
  | 'id'
  | 'webContents'
  | 'close'
  | 'destroy'
  | 'flashFrame'
  | 'focus'
  | 'hide'
  | 'isDestroyed'
  | 'isFocused'
  | 'isMaximized'
  | 'isMinimized'
  | 'isVisible'
  | 'loadURL'
  | 'maximize'
  | 'minimize'
  | 'restore'
  | 'setMenuBarVisibility'
  | 'show'
  | 'unmaximize';

type Shape = 'normal' | 'maximized' | 'minimized';

let all: BrowserWindow[] = [];
let lastId = 0;

/** A window of the installed Chromium, without tabs and address. */
export class BrowserWindow extends EventEmitter implements Pick<ElectronWindow, Members> {
  static getAllWindows(): BrowserWindow[] {
    return [...all];
  }

  static getFocusedWindow(): BrowserWindow | null {
    return all.find((window) => window.isFocused()) ?? null;
  }

  readonly id = ++lastId;
  readonly webContents: ElectronWindow['webContents'];
  readonly contents: Contents;
  readonly #page: Promise<OpenedPage>;
  /** Chromium's name for the page. */
  targetId = '';
  #isVisible: boolean;
  #isFocused = false;
  #isDestroyed = false;
  #mayClose = false;
  #shape: Shape = 'normal';
  /** What it was before it was minimised. */
  #openShape: Shape = 'normal';
  /** Changes on their way to Chromium, which take the window through other shapes. */
  #changes = 0;
  /** Announced by the page before the new window itself appears. */
  readonly #requests: HandlerDetails[] = [];

  constructor(options: BrowserWindowConstructorOptions = {}, popup?: Popup) {
    super();
    const { width = 800, height = 600, show = true, webPreferences } = options;
    this.#isVisible = show;
    // Chromium shows every new window by itself, and that is nobody's wish.
    if (!show) this.#changes++;
    this.#page = popup
      ? Promise.resolve(popup)
      : openPage({ ...app.surroundings(), onPopup }, { width, height });
    this.contents = new Contents({
      tools: this.#page.then((page) => page.tools),
      preload: webPreferences?.preload,
      isPopup: popup !== undefined,
      onClose: () => this.#askToClose(),
    });
    this.webContents = this.contents as unknown as ElectronWindow['webContents'];
    all.push(this);
    app.windows.add(this);
    app.emit('browser-window-created', makeEvent({}), this);
    void this.#live(show);
  }

  loadURL(url: string): Promise<void> {
    return this.contents.load(url);
  }

  isDestroyed = (): boolean => this.#isDestroyed;
  isVisible = (): boolean => this.#isVisible;
  isFocused = (): boolean => this.#isFocused && this.#isVisible && !this.isMinimized();
  isMinimized = (): boolean => this.#shape === 'minimized';
  isMaximized = (): boolean => this.#shape === 'maximized';

  show(): void {
    if (!this.#isVisible) {
      this.#isVisible = true;
      this.#applyShape(this.#shape);
      this.emit('show');
    }
    this.focus();
  }

  /** Chromium can't hide a window, so it goes to the task bar. */
  hide(): void {
    if (!this.#isVisible) return;
    this.#isVisible = false;
    this.#applyShape('minimized');
    this.emit('hide');
  }

  focus(): void {
    void this.contents.run((tools) => tools.send('Page.bringToFront'));
  }

  minimize(): void {
    if (this.isMinimized()) return;
    this.#openShape = this.#shape;
    this.#setShape('minimized');
  }

  restore(): void {
    if (this.isMinimized()) this.#setShape(this.#openShape);
  }

  maximize(): void {
    this.#setShape('maximized');
  }

  unmaximize(): void {
    if (this.isMaximized()) this.#setShape('normal');
  }

  close(): void {
    if (this.#isDestroyed || !this.#askToClose()) return;
    void this.contents.run((tools) => tools.send('Page.close'));
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#mayClose = true;
    const targetId = this.targetId;
    void this.#page
      .then(({ browser }) => browser.send('Target.closeTarget', { targetId }))
      .catch(() => {});
    this.#forget();
  }

  // Nothing here shows these.
  flashFrame(): void {}
  setMenuBarVisibility(): void {}

  async #live(show: boolean): Promise<void> {
    try {
      const page = await this.#page;
      this.targetId = page.targetId;
      page.tools.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
        const features = windowFeatures.join(',');
        const referrer = { url: this.contents.getURL(), policy: 'default' } as const;
        const frameName = windowName === '_blank' ? '' : windowName;
        this.#requests.push({ url, frameName, features, disposition: 'new-window', referrer });
      });
      this.contents.on('window-changed', (isFocused: boolean) => void this.#look(page, isFocused));
      this.contents.once('did-finish-load', () => {
        this.emit('ready-to-show');
        if (!this.#isVisible) this.#applyShape('minimized');
        if (!show) this.#changes--;
      });
      await page.closed;
    } catch (error) {
      // An application that nobody can see would also swallow every later start.
      console.error(error instanceof Error ? error.message : error);
      process.exit(1);
    }
    this.#forget();
  }

  /** Asks the host, as Electron does before a window closes. */
  #askToClose(): boolean {
    if (this.#mayClose) return true;
    const event = makeEvent({});
    this.emit('close', event);
    this.#mayClose = !event.defaultPrevented;
    if (event.defaultPrevented) app.stayOpen();
    return this.#mayClose;
  }

  #forget(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    all = all.filter((window) => window !== this);
    this.emit('closed');
    this.contents.emit('destroyed');
    app.forget(this);
  }

  #setShape(shape: Shape): void {
    this.#applyShape(shape);
    this.#noteShape(shape);
  }

  #applyShape(shape: Shape): void {
    this.#changes++;
    void this.#page
      .then(async ({ browser, targetId }) => {
        const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
        const change = (windowState: Shape) =>
          browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
        // Chromium refuses to go from one special state to another.
        if (shape !== 'normal') await change('normal');
        await change(shape);
      })
      .catch(() => {})
      .finally(() => this.#changes--);
  }

  #noteShape(shape: Shape): void {
    const before = this.#shape;
    if (before === shape) return;
    this.#shape = shape;
    if (before === 'minimized') this.emit('restore');
    if (before === 'maximized' && shape === 'normal') this.emit('unmaximize');
    if (shape !== 'normal') this.emit(shape === 'maximized' ? 'maximize' : 'minimize');
  }

  /** The user can do to the window whatever the host can, and only the page notices. */
  async #look({ browser, targetId }: OpenedPage, isFocused: boolean): Promise<void> {
    const wasFocused = this.#isFocused;
    this.#isFocused = isFocused;
    if (isFocused !== wasFocused) {
      const change = isFocused ? 'focus' : 'blur';
      this.emit(change);
      app.emit(`browser-window-${change}`, makeEvent({}), this);
    }
    try {
      const { bounds } = await browser.send('Browser.getWindowForTarget', { targetId });
      if (this.#changes > 0) return;
      const shape =
        bounds.windowState === 'fullscreen' ? 'normal' : (bounds.windowState ?? 'normal');
      if (this.#isVisible) this.#noteShape(shape);
      else if (shape !== 'minimized') {
        this.#isVisible = true;
        this.emit('show');
      }
    } catch {
      // Closed meanwhile.
    }
  }

  /** The page has opened a window; the host decides whether it may stay. */
  takePopup(popup: Popup): void {
    const request = this.#requests.shift();
    const decision = request && this.contents.decideOpen(request);
    if (!request || decision?.action !== 'allow') {
      refuse(popup);
      return;
    }
    const options = decision.overrideBrowserWindowOptions;
    const window = new BrowserWindow(options, popup);
    this.contents.emit('did-create-window', window, { ...request, options });
  }
}

export const webContents: Pick<typeof electronContents, 'fromFrame'> = {
  fromFrame: (frame) => all.map((one) => one.webContents).find((one) => one.mainFrame === frame),
};

function onPopup(popup: Popup): void {
  const opener = all.find((window) => window.targetId === popup.openerId);
  if (opener) opener.takePopup(popup);
  else refuse(popup);
}

/** Closes a new window before it has asked any server for anything. */
function refuse({ tools, browser, targetId }: Popup): void {
  const ignore = () => {};
  tools.send('Fetch.enable').catch(ignore);
  // A page that is closed while it waits for its first script keeps its opener waiting, too.
  tools.send('Runtime.runIfWaitingForDebugger').catch(ignore);
  browser.send('Target.closeTarget', { targetId }).catch(ignore);
}
