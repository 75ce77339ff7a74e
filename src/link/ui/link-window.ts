/** The host lets the page open windows under these names, and no others. The plaque lies over everything. */
type LinkWindowName = 'orvanta-link' | 'orvanta-link-plaque';
/** A window that was ended by the system says nothing. */
const POLL_MS = 500;

export interface LinkWindow {
  root: HTMLElement;
  /** Without `onEnd`: that is for the user's own hand. */
  close(): void;
}

/** A window of the session's own, which looks like this one; null where the system opens none. */
export function openLinkWindow(
  title: string,
  onEnd: () => void,
  name: LinkWindowName = 'orvanta-link',
): LinkWindow | null {
  const opened = window.open('about:blank', name);
  if (!opened) return null;
  const { document: page } = opened;
  const { documentElement: html, head } = document;
  page.title = title;
  page.head.replaceChildren(Object.assign(page.createElement('meta'), { charset: 'utf-8' }));
  const addStyles = (nodes: Iterable<Node>) => {
    for (const node of nodes) {
      const copy = cloneStyleNode(node, page);
      if (copy) page.head.append(copy);
    }
  };
  addStyles(head.childNodes);
  syncAttributes(html, page.documentElement);
  const root = Object.assign(page.createElement('div'), { className: 'link-window' });
  page.body.replaceChildren(root);
  page.body.className = 'link-window-body';

  const look = new MutationObserver(() => syncAttributes(html, page.documentElement));
  look.observe(html, { attributes: true });
  const styles = new MutationObserver((changes) => {
    for (const { addedNodes } of changes) addStyles(addedNodes);
  });
  styles.observe(head, { childList: true });

  let isOver = false;
  function end(): void {
    isOver = true;
    look.disconnect();
    styles.disconnect();
    clearInterval(poll);
  }
  function endByUser(): void {
    if (isOver) return;
    end();
    onEnd();
  }
  const poll = setInterval(() => opened.closed && endByUser(), POLL_MS);
  opened.addEventListener('pagehide', endByUser);
  // The plaque takes no key from the program below it.
  if (name === 'orvanta-link') opened.focus();

  return {
    root,
    close() {
      if (!isOver) end();
      // The next one may be opened before this one has gone.
      opened.name = '';
      opened.close();
    },
  };
}

/** What gives a page its look, made anew for another page; null for anything else. */
function cloneStyleNode(node: Node, page: Document): HTMLElement | null {
  if (node instanceof HTMLLinkElement && node.rel === 'stylesheet') {
    return Object.assign(page.createElement('link'), { rel: 'stylesheet', href: node.href });
  }
  if (!(node instanceof HTMLStyleElement)) return null;
  return Object.assign(page.createElement('style'), { textContent: node.textContent });
}

function syncAttributes(from: Element, to: Element): void {
  for (const name of to.getAttributeNames()) if (!from.hasAttribute(name)) to.removeAttribute(name);
  for (const { name, value } of from.attributes) to.setAttribute(name, value);
}
