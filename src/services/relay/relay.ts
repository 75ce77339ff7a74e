import { useSession } from '../../chats/store';
import { isRecord } from '../../common/record';
import { collectBytes } from '../../platform/net/collect-bytes';
import { useSettings } from '../../platform/settings';
import { VPN_BOT_LINK } from '../outside';
import {
  type PassportSnapshot,
  parseSnapshot,
  readTelegram,
  type TelegramAccount,
} from './snapshot';

/** A relay that has said nothing for so long is asked again. */
const ANSWER_LIMIT_MS = 20_000;
/** Far more than any relay has to say. */
const MOST_ANSWER_BYTES = 2 ** 20;
const BIND_CODE = /^bind_[\da-f]{24}$/;

export type BindPollResult =
  | { status: 'confirmed'; token: string; telegram: TelegramAccount }
  | { status: 'pending' }
  /** Used, or too old. */
  | { status: 'gone' }
  | { status: 'offline'; error: string };

/** Whether there is an address that a relay can have. */
export function relayConfigured(relayUrl: string): boolean {
  return relayBaseUrl(relayUrl) !== null;
}

/** Whether Telegram can be bound: to an account, through the VPN's bot and a relay. */
export function useBindingOffered(): boolean {
  const hasAccount = useSession((session) => Boolean(session.jid));
  const hasRelay = useSettings((settings) => relayConfigured(settings.passportRelayUrl));
  return hasAccount && hasRelay && VPN_BOT_LINK !== '';
}

/** Asks whether the bot has confirmed the code. */
export async function pollBind(
  relayUrl: string,
  code: string,
  signal?: AbortSignal,
): Promise<BindPollResult> {
  const base = relayBaseUrl(relayUrl);
  if (!base) return { status: 'offline', error: 'Сервер привязки не подключён' };
  if (!BIND_CODE.test(code)) return { status: 'gone' };
  try {
    const answer = await ask(`${base}/v1/bind/${code}`, { signal });
    if (answer.status === 410 || answer.status === 400) return { status: 'gone' };
    if (!answer.ok) {
      return { status: 'offline', error: `Сервер привязки ответил ${answer.status}` };
    }
    const body = await readJson(answer);
    if (!isRecord(body) || body.status !== 'confirmed') return { status: 'pending' };
    const { status, token, telegram } = body;
    // It travels in a header, which takes nothing else.
    if (typeof token !== 'string' || !/^[!-~]+$/.test(token)) return { status: 'pending' };
    return { status, token, telegram: readTelegram(telegram) };
  } catch {
    return { status: 'offline', error: 'Сервер привязки не отвечает' };
  }
}

/** null when there is no answer for now. */
export async function fetchSnapshot(
  relayUrl: string,
  token: string,
  signal?: AbortSignal,
): Promise<PassportSnapshot | 'revoked' | null> {
  const base = relayBaseUrl(relayUrl);
  if (!base || !token) return null;
  try {
    const headers = { authorization: `Bearer ${token}` };
    const answer = await ask(`${base}/v1/passport`, { signal, headers });
    if (answer.status === 401) return 'revoked';
    return answer.ok ? parseSnapshot(await readJson(answer)) : null;
  } catch {
    return null;
  }
}

/** Codes and tokens go through the air only sealed; on this computer they needn't be. */
export function relayBaseUrl(relayUrl: string): string | null {
  const base = relayUrl.trim().replace(/\/+$/, '');
  const isUsable =
    /^https:\/\/[^\s/]/.test(base) ||
    /^http:\/\/(?:127\.0\.0\.1|localhost)(?::\d+)?(?:\/|$)/.test(base);
  return isUsable ? base : null;
}

function ask(url: string, { signal, headers }: RequestInit): Promise<Response> {
  const limit = AbortSignal.timeout(ANSWER_LIMIT_MS);
  return fetch(url, {
    cache: 'no-store',
    headers,
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  });
}

async function readJson({ body }: Response): Promise<unknown> {
  const bytes = await collectBytes(body ?? [], {}, { maxBytes: MOST_ANSWER_BYTES });
  return JSON.parse(new TextDecoder().decode(bytes));
}
