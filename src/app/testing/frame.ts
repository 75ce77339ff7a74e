// For tests only.

type Client = typeof import('./client');

interface ClientFrame {
  client: Client;
  /** The program ends in this moment, and starts again. */
  restart(): Promise<void>;
  remove(): void;
}

/** A second client beside the test's own: another page, with modules and state of its own. */
export function openClientFrame(): Promise<ClientFrame> {
  return openFrame(addFrame);
}

/** The same on another device: it shares no storage with the others, so both can have one account. */
export function openDeviceFrame(): Promise<ClientFrame> {
  const device = crypto.randomUUID();
  return openFrame(() => withOwnStorage(addFrame(), device));
}

async function openFrame(add: () => HTMLIFrameElement): Promise<ClientFrame> {
  let frame = add();
  const opened: ClientFrame = {
    client: await loadClient(frame),
    async restart() {
      frame.remove();
      frame = add();
      opened.client = await loadClient(frame);
    },
    remove: () => frame.remove(),
  };
  return opened;
}

function addFrame(): HTMLIFrameElement {
  return document.body.appendChild(document.createElement('iframe'));
}

function withOwnStorage(frame: HTMLIFrameElement, device: string): HTMLIFrameElement {
  const { contentWindow: page } = frame;
  if (!page) throw new Error('the frame has no page');
  const own = (key: string) => `${device} ${key}`;
  const storage = {
    getItem: (key: string) => localStorage.getItem(own(key)),
    setItem: (key: string, text: string) => localStorage.setItem(own(key), text),
    removeItem: (key: string) => localStorage.removeItem(own(key)),
  };
  const databases = {
    open: (name: string, version: number) => indexedDB.open(own(name), version),
    deleteDatabase: (name: string) => indexedDB.deleteDatabase(own(name)),
  };
  // The page's own ones end with it.
  const pageLocks = page.navigator.locks;
  const locks = {
    request: (name: string, ...more: [LockOptions, LockGrantedCallback<unknown>]) =>
      pageLocks.request(own(name), ...more),
  };
  for (const name of ['localStorage', 'sessionStorage']) {
    Object.defineProperty(page, name, { value: storage });
  }
  Object.defineProperty(page, 'indexedDB', { value: databases });
  Object.defineProperty(page.navigator, 'locks', { value: locks });
  return frame;
}

async function loadClient({ contentWindow: page }: HTMLIFrameElement): Promise<Client> {
  if (!page) throw new Error('the frame has no page');
  // What the test runner and the React plugin expect of every page.
  Object.assign(page, {
    __vitest_browser_runner__: Reflect.get(window, '__vitest_browser_runner__'),
    __vitest_mocker__: Reflect.get(window, '__vitest_mocker__'),
    $RefreshReg$: () => {},
    $RefreshSig$: () => (type: unknown) => type,
  });
  const script = page.document.createElement('script');
  script.type = 'module';
  const address = new URL('./client.ts', import.meta.url).href;
  script.textContent = `import * as client from ${JSON.stringify(address)}; window.client = client; window.onClient();`;
  const loaded = new Promise<void>((resolve, reject) => {
    Object.assign(page, { onClient: resolve });
    script.onerror = () => reject(new Error('the client did not load'));
  });
  page.document.body.append(script);
  await loaded;
  const client = Reflect.get(page, 'client') as Client;
  client.startClient();
  return client;
}
