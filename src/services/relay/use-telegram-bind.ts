import { useEffect, useState } from 'react';
import { useSettings } from '../../platform/settings';
import { accountBinding, type BindRequest, useBinding } from './binding';
import { fetchSnapshot, pollBind, relayConfigured } from './relay';

const BIND_POLL_MS = 4_000;
const BIND_CODE_TTL_MS = 15 * 60_000;
/** For codes whose age nobody knows, and clocks that were set back. */
const BIND_CODE_LIMIT_MS = 30 * 60_000;
const SNAPSHOT_REFRESH_MS = 10 * 60_000;

export type BindState = 'idle' | 'waiting' | 'offline' | 'expired';

interface BindProgress {
  state: BindState;
  /** What went wrong, or "". */
  note: string;
}

const IDLE: BindProgress = { state: 'idle', note: '' };

type Binding = ReturnType<typeof accountBinding>;

/** When this run has first seen each code, by a clock that nobody sets. */
const firstSeen = new Map<string, number>();

/** Asks the relay for as long as a screen uses it: for the code's confirmation, and for news. */
export function useTelegramBind(): BindProgress {
  // While the address is being typed, its beginnings are the addresses of strangers.
  const relayUrl = useSettings(({ open, passportRelayUrl }) => (open ? '' : passportRelayUrl));
  const binding = accountBinding();
  const token = useSettings(() => binding.token());
  const request = useBinding((state) => state.request);
  const [progress, setProgress] = useState(IDLE);

  useEffect(() => binding.sealOlderToken(), [binding]);

  useEffect(() => {
    if (!token || !relayConfigured(relayUrl)) return;
    const controller = new AbortController();
    const refresh = () => void refreshSnapshot(binding, relayUrl, token, controller.signal);
    refresh();
    const timer = setInterval(refresh, SNAPSHOT_REFRESH_MS);
    return () => {
      clearInterval(timer);
      controller.abort();
    };
  }, [binding, relayUrl, token]);

  useEffect(() => {
    if (!request || !relayConfigured(relayUrl)) return;
    const controller = new AbortController();
    void followRequest(binding, relayUrl, request, controller.signal, setProgress);
    return () => {
      controller.abort();
      // Why a code came to nothing is worth knowing after it is gone.
      setProgress((last) => (last.state === 'expired' ? last : IDLE));
    };
  }, [binding, relayUrl, request]);

  return progress;
}

async function refreshSnapshot(
  binding: Binding,
  relayUrl: string,
  token: string,
  signal: AbortSignal,
): Promise<void> {
  const answer = await fetchSnapshot(relayUrl, token, signal);
  // The refused token may have been replaced meanwhile, or forgotten with the account.
  if (signal.aborted || !answer || binding.token() !== token) return;
  if (answer === 'revoked') binding.forget();
  else binding.saveSnapshot(answer);
}

/** Ends with the code: confirmed, used or too old. */
async function followRequest(
  binding: Binding,
  relayUrl: string,
  request: BindRequest,
  signal: AbortSignal,
  report: (progress: BindProgress) => void,
): Promise<void> {
  report({ state: 'waiting', note: '' });
  while (!signal.aborted) {
    if (isExpired(request)) {
      report({ state: 'expired', note: 'Код устарел. Нажмите «Открыть запрос заново».' });
      return;
    }
    const answer = await pollBind(relayUrl, request.code, signal);
    if (signal.aborted || binding.store.getState().request !== request) return;
    switch (answer.status) {
      case 'confirmed':
        binding.confirm(answer.token, answer.telegram);
        return;
      case 'gone':
        report({
          state: 'expired',
          note: 'Код уже использован или устарел. Начните привязку заново.',
        });
        binding.cancelRequest();
        return;
      case 'offline':
        report({ state: 'offline', note: answer.error });
        break;
      case 'pending':
        report({ state: 'waiting', note: '' });
        break;
      default:
        answer satisfies never;
    }
    await new Promise((resolve) => setTimeout(resolve, BIND_POLL_MS));
  }
}

function isExpired({ code, at }: BindRequest): boolean {
  const seenAt = firstSeen.get(code) ?? performance.now();
  firstSeen.set(code, seenAt);
  const isOld = at !== null && Date.now() - at > BIND_CODE_TTL_MS;
  return isOld || performance.now() - seenAt > BIND_CODE_LIMIT_MS;
}
