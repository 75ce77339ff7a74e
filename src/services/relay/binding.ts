import { create, useStore } from 'zustand';
import { type Account, perAccount } from '../../chats/account';
import { isRecord } from '../../common/record';
import { useSettings } from '../../platform/settings';
import { parseJson, storedText } from '../../platform/stored-text';
import { VPN_BOT_LINK } from '../outside';
import { relayBaseUrl } from './relay';
import { type PassportSnapshot, parseSnapshot, type TelegramAccount } from './snapshot';

interface Binding {
  /** The user's name in Telegram, or a number where there is none; "" while nothing is bound. */
  handle: string;
  request: BindRequest | null;
  snapshot: PassportSnapshot | null;
  /** A token was stored. The system may have had no safe place for it: then it's gone by now. */
  hadToken: boolean;
}

/** A code that the bot has yet to confirm. */
export interface BindRequest {
  code: string;
  /** By this device's clock; older versions didn't write it down. */
  at: number | null;
}

/** What this device knows of the account's binding to Telegram. */
export const accountBinding = perAccount(openBinding);

export function useBinding<Value>(select: (binding: Binding) => Value): Value {
  return useStore(accountBinding().store, select);
}

export function usePassportSnapshot(): PassportSnapshot | null {
  return useBinding(({ snapshot }) => snapshot);
}

/** "" while no Telegram is bound, or the binding can't be used any more. */
export function useTelegramHandle(): string {
  const { token } = accountBinding();
  const hasToken = useSettings(() => token() !== '');
  return useBinding(({ handle, hadToken }) => (hadToken && !hasToken ? '' : handle));
}

/** Whoever logs out takes the binding along. */
export function forgetBinding(): void {
  const binding = accountBinding();
  binding.cancelRequest();
  binding.forget();
}

function openBinding({ jid }: Account) {
  const session = openItem(jid, 'orvanta.passport.session');
  const snapshots = openItem(jid, 'orvanta.passport.snapshot');
  const handles = openItem(jid, 'orvanta.passport.telegram');
  const requests = openItem(jid, 'orvanta.passport.telegramPending');

  const store = create<Binding>(() => ({
    handle: /^tg:(.*)/.exec(handles.read() ?? '')?.[1] ?? '',
    request: readRequest(requests.read()),
    snapshot: parseSnapshot(parseJson(snapshots.read())),
    hadToken: session.read() !== null,
  }));

  /** A token is only for the relay that gave it. */
  const slot = () => `${relayBaseUrl(useSettings.getState().passportRelayUrl)} ${jid}`;
  const token = () => readTokens(useSettings.getState().passportTokens)[slot()] ?? '';

  function keepToken(next: string): void {
    if (next && next === token()) return;
    const { passportTokens, patch } = useSettings.getState();
    const others = Object.entries(readTokens(passportTokens)).filter(
      ([owner]) => !owner.endsWith(` ${jid}`),
    );
    const tokens = Object.fromEntries(next ? [...others, [slot(), next]] : others);
    patch({ passportTokens: Object.keys(tokens).length > 0 ? JSON.stringify(tokens) : '' });
  }

  function cancelRequest(): void {
    requests.write(null);
    store.setState({ request: null });
  }

  /** What the bots have told goes with the token that they told it to. */
  function forget(): void {
    keepToken('');
    for (const item of [session, snapshots, handles]) item.write(null);
    store.setState({ handle: '', snapshot: null, hadToken: false });
  }

  return {
    store,
    token,
    cancelRequest,
    forget,

    /** Makes a code and says where the bot takes it. */
    beginRequest(): string {
      const request = { code: newBindCode(), at: Date.now() };
      requests.write(JSON.stringify(request));
      store.setState({ request });
      return `${VPN_BOT_LINK}?start=${encodeURIComponent(request.code)}`;
    },

    confirm(newToken: string, { id, username }: TelegramAccount): void {
      const handle = (username || String(id)).replace(/\W/g, '').slice(0, 32);
      keepToken(newToken);
      session.write(JSON.stringify({ at: Date.now() }));
      if (handle) handles.write(`tg:${handle}`);
      store.setState({ hadToken: true, ...(handle && { handle }) });
      cancelRequest();
    },

    saveSnapshot(snapshot: PassportSnapshot): void {
      const text = JSON.stringify(snapshot);
      if (text === snapshots.read()) return;
      snapshots.write(text);
      store.setState({ snapshot });
    },

    /** Older versions left the token where anybody on this device can read it. */
    sealOlderToken(): void {
      const stored = parseJson(session.read());
      if (!isRecord(stored) || typeof stored.token !== 'string') return;
      if (stored.token) keepToken(stored.token);
      session.write(JSON.stringify({ at: stored.at }));
    },
  };
}

/** A text that is kept for the account. One from before accounts were told apart is the first reader's. */
function openItem(jid: string, name: string) {
  const key = `${name}:${jid}`;
  return {
    read(): string | null {
      if (!jid) return null;
      const text = storedText.read(key);
      if (text !== null) return text;
      const older = storedText.read(name);
      if (older !== null && storedText.write(key, older)) storedText.write(name, null);
      return older;
    },
    write(text: string | null): void {
      if (!jid) return;
      storedText.write(key, text);
      storedText.write(name, null);
    },
  };
}

function newBindCode(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(12));
  return `bind_${[...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`;
}

function readRequest(text: string | null): BindRequest | null {
  if (text?.startsWith('bind_')) return { code: text, at: null };
  const stored = parseJson(text);
  if (!isRecord(stored) || typeof stored.code !== 'string') return null;
  return { code: stored.code, at: typeof stored.at === 'number' ? stored.at : null };
}

function readTokens(text: string): Record<string, string> {
  const tokens = parseJson(text || null);
  if (!isRecord(tokens)) return {};
  return Object.fromEntries(
    Object.entries(tokens).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  );
}
