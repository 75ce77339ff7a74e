import { useSession } from '../chats/store';
import { growingPauseMs } from '../common/retry-delay';

const PAUSES = { firstMs: 2_000, longestMs: 60_000 };
const JITTER_MS = 1_500;

/** What a reconnect repeats. */
export interface LastLogin {
  user: string;
  password: string;
  domain: string;
  /** The server's address at the login. The settings may name another one, half of it typed. */
  service?: string;
  /** false for a login that was typed and has not worked yet: nobody is signed in by trying again. */
  verified?: boolean;
}

type Connect = (login: LastLogin) => Promise<void>;

let lastLogin: LastLogin | null = null;
let intentionalStop = false;
let attempts = 0;
let pending: { timer: ReturnType<typeof setTimeout>; dueAt: number } | null = null;

export function getLastLogin(): LastLogin | null {
  return lastLogin;
}

export function setLastLogin(login: LastLogin | null): void {
  lastLogin = login;
}

/** The user left, or the server refused the login: nothing reconnects by itself. */
export function isIntentionalStop(): boolean {
  return intentionalStop;
}

export function setIntentionalStop(stop: boolean): void {
  intentionalStop = stop;
  if (stop) clearReconnectTimer();
}

/** Arms the next attempt, each later than the one before; one that is armed already stays. */
export function scheduleReconnect(connect: Connect): void {
  if (intentionalStop || !lastLogin || pending) return;
  attempts += 1;
  const delayMs = growingPauseMs(PAUSES, attempts) + Math.floor(Math.random() * JITTER_MS);
  const timer = setTimeout(() => {
    pending = null;
    if (intentionalStop || !lastLogin || useSession.getState().conn === 'online') return;
    connect(lastLogin).catch(() => scheduleReconnect(connect));
  }, delayMs);
  pending = { timer, dueAt: Date.now() + delayMs };
}

/**
 * There is reason to hope: starts the delays anew. An attempt that is due sooner keeps its time, or
 * a row of such hopes would put it off again and again.
 */
export function hurryReconnect(connect: Connect): void {
  resetReconnectAttempts();
  if (pending && pending.dueAt <= Date.now() + PAUSES.firstMs) return;
  clearReconnectTimer();
  scheduleReconnect(connect);
}

export function resetReconnectAttempts(): void {
  attempts = 0;
}

export function clearReconnectTimer(): void {
  if (pending) clearTimeout(pending.timer);
  pending = null;
}
