import { phonePlugin } from '../bridge/mobile';
import type { ReceivedShare } from '../bridge/phone-plugins';
import { appLog } from './log';

const REPEAT_MS = 5000;
const TITLE_LENGTH = 120;
const LINK = /https?:\/\/\S+/gi;
/** A link as far as it doesn't end the sentence. */
const BARE_LINK = /https?:\/\/\S*[^\s),.]/i;
const PARAMETERS = ['share_url', 'share_text', 'share_title'] as const;

/** A link that another app handed to this one. */
export interface SharedLink {
  url: string;
  title: string;
  text: string;
  at: number;
  source: 'android' | 'web';
}

let pending: SharedLink | null = null;
let isStarted = false;
const listeners = new Set<(link: SharedLink) => void>();

/** Takes the links that started the page, and on Android those that come later. */
export function startShareIntake(): void {
  if (isStarted) return;
  isStarted = true;
  const share = phonePlugin('Share');
  if (!share) {
    try {
      takeFromAddress();
    } catch (error) {
      appLog.warn('ui', 'shared address not read', error);
    }
    return;
  }
  share
    .addListener('shareReceived', takeFromAndroid)
    .catch((error) => appLog.warn('ui', 'share listener failed', error));
  share
    .takePending()
    .then((received) => received && takeFromAndroid(received))
    .catch(() => undefined);
}

/** The shared link that nobody has taken yet. */
export function peekSharedLink(): SharedLink | null {
  return pending;
}

/** Gives the shared link to one taker. */
export function takeSharedLink(): SharedLink | null {
  const link = pending;
  pending = null;
  return link;
}

export function onSharedLink(listener: (link: SharedLink) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The first web link of a text without the punctuation behind it, or "". */
export function extractLink(text: string): string {
  return BARE_LINK.exec(text)?.[0] ?? '';
}

/** What a shared text says besides its links. */
export function titleFromShareText(text: string, subject = ''): string {
  const rest = text.replace(LINK, '').replace(/\s+/g, ' ').trim();
  // Cut first: to look for an end takes long in a long text.
  const title = (rest || subject).replace(/^[-:\s]+/, '').slice(0, TITLE_LENGTH);
  return title.replace(/[-:\s]+$/, '');
}

function takeFromAndroid({ url, text = '', subject, at = Date.now() }: ReceivedShare): void {
  const link = url || extractLink(text);
  if (!link) return;
  publish({ url: link, title: titleFromShareText(text, subject), text, at, source: 'android' });
}

/** A browser hands shares over in the page's address, which is cleaned so that a reload isn't one. */
function takeFromAddress(): void {
  const query = new URLSearchParams(location.search);
  const [sharedUrl, text, subject] = PARAMETERS.map((name) => query.get(name) ?? '');
  const url = sharedUrl || extractLink(text ?? '');
  if (!url) return;
  const title = titleFromShareText(text ?? '', subject);
  publish({ url, title, text: text ?? '', at: Date.now(), source: 'web' });
  for (const name of PARAMETERS) query.delete(name);
  const rest = query.toString();
  history.replaceState(history.state, '', location.pathname + (rest && `?${rest}`));
}

function publish(link: SharedLink): void {
  if (pending?.url === link.url && Math.abs(link.at - pending.at) < REPEAT_MS) return;
  pending = link;
  appLog.info('ui', 'shared link', { url: link.url, source: link.source });
  for (const listener of listeners) listener(link);
}
