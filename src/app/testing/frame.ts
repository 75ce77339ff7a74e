// For tests only.

type Client = typeof import('./client');

interface ClientFrame {
  client: Client;
  /** The program ends in this moment, and starts again. */
  restart(): Promise<void>;
  remove(): void;
}

/** A second client beside the test's own: another page, with modules and state of its own. */
export async function openClientFrame(): Promise<ClientFrame> {
  let frame = addFrame();
  const opened: ClientFrame = {
    client: await loadClient(frame),
    async restart() {
      frame.remove();
      frame = addFrame();
      opened.client = await loadClient(frame);
    },
    remove: () => frame.remove(),
  };
  return opened;
}

function addFrame(): HTMLIFrameElement {
  return document.body.appendChild(document.createElement('iframe'));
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
