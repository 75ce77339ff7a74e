import { EventEmitter, once } from 'node:events';
import type {
  HandlerDetails,
  IpcMainEvent,
  WebContents,
  WebFrameMain,
  WindowOpenHandlerResponse,
} from 'electron';
import { watchConsole } from './console';
import type { DevTools } from './devtools';
import { makeEvent } from './event';
import { answer, deliver } from './ipc';
import { HOST_BINDING, HOST_LISTENER, type HostMessage, type PageMessage } from './page/messages';
import { preparePage } from './page-scripts';
import { fromText, toText } from './wire';

type Members =
  | 'id'
  | 'mainFrame'
  | 'session'
  | 'getURL'
  | 'isCrashed'
  | 'openDevTools'
  | 'reload'
  | 'replaceMisspelling'
  | 'send'
  | 'setWindowOpenHandler';

/** Chromium's own number for "the address didn't load", where the protocol gives only a text. */
const ERR_FAILED = -2;
/** Chromium takes most time for long texts, and the page stands still meanwhile. */
const CHUNK_LENGTH = 200_000;

interface ContentsOptions {
  tools: Promise<DevTools>;
  preload: string | undefined;
  /** Another page has opened it. */
  isPopup: boolean;
  /** Whether the window may close now that the user wants it to. */
  onClose: () => boolean;
}

let lastId = 0;

/** The page in a window. */
export class Contents extends EventEmitter implements Pick<WebContents, Members> {
  readonly id = ++lastId;
  readonly mainFrame = { url: '', parent: null } as WebFrameMain;
  /** Chromium brings its own spell checker and menu. */
  readonly session = {
    setSpellCheckerLanguages() {},
    setSpellCheckerEnabled() {},
    addWordToSpellCheckerDictionary: () => true,
  } as unknown as WebContents['session'];

  readonly #tools: Promise<DevTools>;
  #openHandler: (details: HandlerDetails) => WindowOpenHandlerResponse = () => ({
    action: 'allow',
  });
  /** The script world that the preload script of the present document runs in. */
  #world: number | null = null;
  #isCrashed = false;
  /** A navigation has begun, so a page that is about to go is not being closed. */
  #isLeaving = false;
  #address = '';
  /** The document that was loaded last, by Chromium's name for it. */
  #loaded = '';

  constructor({ tools, preload, isPopup, onClose }: ContentsOptions) {
    super();
    this.#tools = tools.then(async (session) => {
      this.#listen(session, onClose);
      if (isPopup) this.#guardRequests(session);
      await preparePage(session, preload);
      return session;
    });
    // Whoever uses the page is told; a window that is closed while it opens concerns nobody.
    this.#tools.catch(() => {});
  }

  getURL(): string {
    return this.mainFrame.url;
  }

  isCrashed(): boolean {
    return this.#isCrashed;
  }

  async load(url: string): Promise<void> {
    this.#address = url;
    const tools = await this.#tools;
    const { errorText, loaderId } = await tools.send('Page.navigate', { url });
    if (errorText) {
      this.emit('did-fail-load', makeEvent({}), ERR_FAILED, errorText, url, true);
      throw new Error(`${errorText} loading '${url}'`);
    }
    while (loaderId && this.#loaded !== loaderId) await once(this, 'loaded');
    this.emit('did-finish-load');
  }

  reload(): void {
    this.load(this.#address).catch(() => {});
  }

  openDevTools(): void {
    console.log('The page can be inspected with --remote-debugging-port=9222 in chrome://inspect.');
  }

  replaceMisspelling(): void {}

  setWindowOpenHandler(handler: (details: HandlerDetails) => WindowOpenHandlerResponse): void {
    this.#openHandler = handler;
  }

  decideOpen(details: HandlerDetails): WindowOpenHandlerResponse {
    return this.#openHandler(details);
  }

  send(channel: string, ...args: unknown[]): void {
    this.#tell(this.#world, { kind: 'event', channel, args });
  }

  /** Runs a script beside the page's own, as if the user had just pressed a key there. */
  async evaluate(expression: string): Promise<unknown> {
    const tools = await this.#tools;
    await tools.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    try {
      const contextId = this.#world ?? undefined;
      const how = { contextId, awaitPromise: true, returnByValue: true, userGesture: true };
      const { result, exceptionDetails } = await tools.send('Runtime.evaluate', {
        expression,
        ...how,
      });
      if (exceptionDetails) throw new Error(result.description ?? exceptionDetails.text);
      return result.value;
    } finally {
      await tools.send('Emulation.setFocusEmulationEnabled', { enabled: false });
    }
  }

  /** One of the page's own dialogs; its answer once the user has given it. */
  async ask(kind: 'confirm' | 'prompt', ...texts: string[]): Promise<unknown> {
    const tools = await this.#tools;
    const expression = `${kind}(${texts.map((text) => JSON.stringify(text)).join()})`;
    const how = { contextId: this.#world ?? undefined, returnByValue: true };
    const { result } = await tools.send('Runtime.evaluate', { expression, ...how });
    return result.value;
  }

  async run(command: (tools: DevTools) => Promise<unknown>): Promise<void> {
    try {
      await command(await this.#tools);
    } catch {
      // The page is gone, and with it whatever was to be done to it.
    }
  }

  #listen(tools: DevTools, onClose: () => boolean): void {
    tools.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (this.#isMain(frameId)) this.#isLeaving = !navigationType.endsWith('sameDocument');
    });
    tools.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return;
      this.#isLeaving = false;
      this.#isCrashed = false;
      Object.assign(this.mainFrame, { url: frame.url, frameToken: frame.id });
      this.emit('did-navigate', makeEvent({}), frame.url);
    });
    tools.on('Page.lifecycleEvent', ({ name, loaderId, frameId }) => {
      if (name !== 'load' || !this.#isMain(frameId)) return;
      // The key for "back" must not lead to the empty page with which Chromium has started.
      tools.send('Page.resetNavigationHistory').catch(() => {});
      this.#loaded = loaderId;
      this.emit('loaded');
    });
    // A download begins like a navigation, but the page stays.
    tools.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (this.#isMain(frameId)) this.#isLeaving = false;
    });
    tools.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (this.#isMain(frameId)) Object.assign(this.mainFrame, { url });
    });
    tools.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type !== 'beforeunload') return;
      const accept = this.#isLeaving || onClose();
      tools.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
    });
    tools.on('Inspector.targetCrashed', () => {
      this.#isCrashed = true;
      this.#world = null;
      this.emit('render-process-gone', makeEvent({}), { reason: 'crashed', exitCode: 1 });
    });
    tools.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === HOST_BINDING) this.#receive(executionContextId, payload);
    });
    watchConsole(tools, (line) => this.emit('console-message', makeEvent(line)));
  }

  #isMain(frameId: string): boolean {
    return !this.mainFrame.frameToken || this.mainFrame.frameToken === frameId;
  }

  #receive(world: number, text: string): void {
    this.#world = world;
    if (text === '') {
      this.#welcome();
      return;
    }
    const message = fromText(text) as PageMessage;
    const event = {
      sender: this as unknown as WebContents,
      senderFrame: this.mainFrame,
      type: 'frame',
    } as unknown as IpcMainEvent;
    if (message.kind === 'invoke') {
      void answer(message, event).then((reply) => this.#tell(world, reply));
    } else if (message.kind === 'send') {
      deliver(message.channel, event, message.args);
    } else if (message.kind === 'window') {
      this.emit('window-changed', message.isFocused);
    } else if (this.#mayLeave(message.url)) {
      this.load(message.url).catch(() => {});
    }
  }

  /** The first word of a new document only tells where its preload script lives. */
  #welcome(): void {
    // Only a page that the user has touched may hold its window open.
    void this.run((tools) => tools.send('Runtime.evaluate', { expression: '', userGesture: true }));
  }

  #mayLeave(url: string): boolean {
    const details = makeEvent({ url, isSameDocument: false, isMainFrame: true });
    this.emit('will-navigate', details, url);
    return !details.defaultPrevented;
  }

  /** For a window that a page has opened: Chromium lets its empty first page leave unasked. */
  #guardRequests(tools: DevTools): void {
    tools.on('Fetch.requestPaused', ({ requestId, request }) => {
      const command = this.#mayLeave(request.url)
        ? tools.send('Fetch.continueRequest', { requestId })
        : tools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      command.catch(() => {});
    });
    tools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }).catch(() => {});
  }

  #tell(world: number | null, message: HostMessage): void {
    if (world === null) return;
    const text = toText(message);
    // All parts are sent at once, so no other message comes between them.
    void this.run(async (tools) => {
      const parts: Promise<unknown>[] = [];
      for (let start = 0; start < text.length; start += CHUNK_LENGTH) {
        const end = start + CHUNK_LENGTH;
        const part = JSON.stringify(text.slice(start, end));
        // As an argument of a function it would be read three times as long.
        const expression = `${HOST_LISTENER}(${part}, ${end >= text.length})`;
        parts.push(tools.send('Runtime.evaluate', { contextId: world, expression }));
      }
      await Promise.all(parts);
    });
  }
}
