import { useEffect, useState } from 'react';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { decryptMediaToUrl } from '../../messaging/files/decrypt-media';
import {
  classifyMediaError,
  isGoneFile,
  mediaRetryDelay,
} from '../../messaging/files/media-errors';
import { holdMedia } from '../../messaging/files/opened-media';
import { UnaskedMediaError } from '../../messaging/files/receive-media';
import { errorText } from '../../platform/failure';

/** What has become of a file that somebody wants to see. */
type MediaState =
  | { at: 'waiting' }
  | { at: 'loading' }
  | { at: 'ready'; src: string }
  /** It is opened when somebody asks for it, and fetched before that unless it `isHere`. */
  | { at: 'unasked'; isHere: boolean }
  /** 'gone': the server no longer has it. */
  | { at: 'failed'; error: string; failureKind: 'gone' | ReturnType<typeof classifyMediaError> };

type Outcome = Exclude<MediaState, { at: 'waiting' | 'loading' }>;

/**
 * A larger file waits until somebody wants to see it: whole evenings of films go past here, and a
 * server may send what has no end.
 */
const MOST_UNASKED_BYTES = 30 * 1024 * 1024;

interface DecryptedMediaOptions {
  mime?: string;
  chat: BareJid;
  /** Its server is asked only when somebody wants the file, whatever its size. */
  isForeign: boolean;
  isWanted: boolean;
}

/**
 * Fetches and opens a message's file, and tries again by itself while the line is bad. A file that
 * isn't wanted any more gives up its turn, and its memory when others need it.
 */
export function useDecryptedMedia(url: string, options: DecryptedMediaOptions) {
  const { mime, chat, isForeign, isWanted } = options;
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const [attempt, setAttempt] = useState(0);
  const [isAskedFor, setAskedFor] = useState(false);
  const maxBytes = isAskedFor ? undefined : MOST_UNASKED_BYTES;
  const mayFetch = isAskedFor || !isForeign;
  const isGivenUp = outcome !== null && outcome.at !== 'ready';

  useEffect(() => {
    if (!isWanted || isGivenUp || isLocalLink(url)) return;
    const controller = new AbortController();
    const { signal } = controller;
    const release = holdMedia(url);
    let nextTry: ReturnType<typeof setTimeout> | undefined;

    async function open() {
      try {
        const limits = { signal, priority: true, chat, maxBytes, mayFetch };
        const src = await decryptMediaToUrl(url, mime, limits);
        if (!signal.aborted) setOutcome({ at: 'ready', src });
      } catch (error) {
        if (signal.aborted) return;
        const delayMs = mediaRetryDelay(error, attempt);
        if (delayMs !== null) nextTry = setTimeout(() => setAttempt(attempt + 1), delayMs);
        else setOutcome(failure(error));
      }
    }

    void open();
    return () => {
      clearTimeout(nextTry);
      controller.abort();
      release();
      // Its link may lead nowhere by the time the reader comes back.
      setOutcome((last) => (last?.at === 'ready' ? null : last));
    };
  }, [url, mime, chat, maxBytes, mayFetch, isWanted, isGivenUp, attempt]);

  // Whatever the line has cost is fetched again when it is back: nobody wants to press each photo.
  const isOnline = useSession(({ conn }) => conn === 'online');
  useEffect(() => {
    if (!isOnline) return;
    setAttempt(0);
    setOutcome((last) => (last?.at === 'failed' && last.failureKind === 'network' ? null : last));
  }, [isOnline]);

  const state: MediaState = isLocalLink(url)
    ? { at: 'ready', src: url }
    : (outcome ?? { at: isWanted ? 'loading' : 'waiting' });
  return {
    state,
    /** Fetches a file that failed, or that wasn't fetched by itself. */
    ask() {
      setAskedFor(true);
      setAttempt(0);
      setOutcome(null);
    },
  };
}

/** A file that this device has sent is shown without a wait. */
export function isLocalLink(url: string): boolean {
  return url.startsWith('blob:');
}

function failure(error: unknown): Outcome {
  if (error instanceof UnaskedMediaError) return { at: 'unasked', isHere: error.isHere };
  return {
    at: 'failed',
    error: errorText(error),
    failureKind: isGoneFile(error) ? 'gone' : classifyMediaError(error),
  };
}
