import type { TunnelStartResult, TunnelStatus } from '../../common/bridge';
import { isRecord } from '../../common/record';
import { findTailscaleLoginUrl } from '../../common/tailscale-login';
import { parseJson } from '../../platform/stored-text';

export type TunnelKind = 'ssh' | 'tailscale';
type SshState = 'running' | 'stopped' | 'missing' | 'denied' | 'unavailable';
type TailscaleState = 'running' | 'stopped' | 'missing' | 'login' | 'starting' | 'unavailable';

/** What the user reads of the two, and can do about them. */
export interface TunnelView {
  ssh: SshState;
  sshNote: string;
  sshCanStart: boolean;
  tailscale: TailscaleState;
  tailscaleNote: string;
  tailscaleCanStart: boolean;
  /** Where this computer joins the user's network. */
  loginUrl: string | null;
}

/** By the words in which Windows names a service's state. */
const SERVICE_STATES: ReadonlyMap<string, SshState> = new Map([
  ['Running', 'running'],
  ['StartPending', 'running'],
  ['Stopped', 'stopped'],
  ['StopPending', 'stopped'],
  ['Paused', 'stopped'],
  ['PausePending', 'stopped'],
  ['ContinuePending', 'stopped'],
]);

const IS_MISSING = /cannot find any service|не уда[её]тся найти службу/i;
const IS_DENIED = /access is denied|отказано в доступе/i;
const IS_OFF = /failed to connect|service is not running|connection refused/i;

const SSH_NOTES: Readonly<Record<SshState, string>> = {
  running: 'SSH уже включён. Настройки входа остаются как есть.',
  stopped: 'Служба SSH выключена. Кнопка её запускает.',
  missing:
    'Службы SSH на компьютере нет. Её ставят в компонентах Windows, кнопка только запускает уже поставленную.',
  denied: 'Запуск SSH не прошёл: нужны права администратора.',
  unavailable: 'Состояние SSH сейчас не прочитать.',
};

const TAILSCALE_NOTES: Readonly<Record<TailscaleState, string>> = {
  running: 'Tailscale уже работает.',
  stopped: 'Tailscale установлен и выключен.',
  missing: 'Tailscale на компьютере не найден.',
  login: 'Нужен вход в Tailscale. Страницу открывает кнопка «Открыть вход».',
  starting: 'Tailscale запускается.',
  unavailable: 'Состояние Tailscale сейчас не прочитать.',
};

/** Null where nobody could tell. */
export function tunnelView(status: TunnelStatus | null): TunnelView {
  if (status && status.platform !== 'win32') {
    return {
      ...describe('unavailable', { state: 'unavailable', loginUrl: null }),
      sshNote: 'SSH включается с компьютера.',
      tailscaleNote: 'Tailscale включается с компьютера.',
    };
  }
  const { sshText = '', sshError = '', tsFound = true, tsText = '', tsError = '' } = status ?? {};
  return describe(readSshd(`${sshText}\n${sshError}`), readTailscale(tsFound, tsText, tsError));
}

/** Why a start has failed, or null: a program that wants its user to log in has done its part. */
export function tunnelStartFault(
  kind: TunnelKind,
  { text, error, code }: TunnelStartResult,
): string | null {
  const said = `${text}\n${error}`;
  const isSsh = kind === 'ssh';
  if (findTailscaleLoginUrl(said)) return null;
  if (IS_DENIED.test(said)) {
    return `Запуск ${isSsh ? 'SSH' : 'Tailscale'} не прошёл: нужны права администратора.`;
  }
  if (isSsh && IS_MISSING.test(said)) return 'Служба SSH на компьютере не установлена.';
  if (!isSsh && error === 'missing') return TAILSCALE_NOTES.missing;
  if (!text.includes('STATE=error') && !code) return null;
  return isSsh ? 'Служба SSH не запустилась.' : 'Tailscale не запустился.';
}

function describe(ssh: SshState, tailscale: ReturnType<typeof readTailscale>): TunnelView {
  const { state, loginUrl } = tailscale;
  return {
    ssh,
    sshNote: SSH_NOTES[ssh],
    sshCanStart: ssh === 'stopped' || ssh === 'denied',
    tailscale: state,
    tailscaleNote: TAILSCALE_NOTES[state],
    tailscaleCanStart: state === 'stopped' || state === 'login' || state === 'starting',
    loginUrl,
  };
}

function readSshd(said: string): SshState {
  const [, word = ''] = /STATE=([a-z]+)/i.exec(said) ?? [];
  const known = SERVICE_STATES.get(word);
  if (known) return known;
  if (IS_MISSING.test(said)) return 'missing';
  return IS_DENIED.test(said) ? 'denied' : 'unavailable';
}

function readTailscale(
  isFound: boolean,
  text: string,
  error: string,
): { state: TailscaleState; loginUrl: string | null } {
  if (!isFound) return { state: 'missing', loginUrl: null };
  const said = `${text}\n${error}`;
  const status = parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1));
  const saidUrl = findTailscaleLoginUrl(said);
  if (!isRecord(status)) {
    if (IS_OFF.test(said)) return { state: 'stopped', loginUrl: null };
    return { state: saidUrl ? 'login' : 'unavailable', loginUrl: saidUrl };
  }
  const { AuthURL, BackendState, Health } = status;
  const loginUrl = findTailscaleLoginUrl(String(AuthURL)) ?? saidUrl;
  switch (String(BackendState).toLowerCase()) {
    case 'running':
      return { state: 'running', loginUrl: null };
    case 'stopped':
      return { state: 'stopped', loginUrl: null };
    case 'starting':
      return { state: 'starting', loginUrl };
    case 'needslogin':
    case 'needsmachineauth':
      return { state: 'login', loginUrl };
    case 'nostate':
      return { state: loginUrl ? 'login' : 'starting', loginUrl };
    default: {
      if (loginUrl) return { state: 'login', loginUrl };
      const isStarting = /starting/i.test([Health].flat().join(' '));
      return { state: isStarting ? 'starting' : 'unavailable', loginUrl: null };
    }
  }
}
