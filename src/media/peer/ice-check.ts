/*
 * Finds out which kinds of addresses this device gets from its STUN and TURN servers, by letting a
 * throwaway peer connection gather candidates without any other side. findAddresses does the
 * probing and returns the raw findings; runIceDiagnostics cleans the server list first, counts the
 * types and has judge choose the verdict. A probe that runs out of time isn't an error: what was
 * found until then counts.
 */
import { appLog } from '../../platform/log';
import { hasTurn, type IceServer, listUrls, sanitizeIceServers } from './ice-servers';

const PROBE_LIMIT_MS = 8_000;
const LOGIN_REFUSED = 401;
/** Told of every way to a server that doesn't answer. */
const UNREACHABLE = 701;

export interface IceDiagnostics {
  /** Every address that was asked. */
  servers: string[];
  hasTurn: boolean;
  /** How many of this device's addresses were found: in its own network, outside, and by relay. */
  host: number;
  srflx: number;
  relay: number;
  gatheringMs: number;
  verdict: string;
  error?: string;
}

export interface IceFindings {
  /**
   * One entry for each candidate in the order found, so types repeat.
   */
  types: RTCIceCandidateType[];
  /** A relay answered, and didn't accept the login. */
  isLoginRefused: boolean;
  elapsedMs: number;
}

/** Whether calls would connect, in words for the user. Never fails. */
export async function runIceDiagnostics(
  list: readonly IceServer[],
  timeoutMs = PROBE_LIMIT_MS,
): Promise<IceDiagnostics> {
  const servers = sanitizeIceServers(list);
  // Filled while reading the findings. After a failure they stay 0, and the verdict then tells the
  // error instead of judging them.
  const counts = { host: 0, srflx: 0, relay: 0 };
  const startedAt = performance.now();
  let error: string | undefined;
  try {
    const { types } = await findAddresses(servers, { timeoutMs });
    // prflx is an outside address too and has no counter of its own. Host, host, prflx and relay
    // give host 2, srflx 1, relay 1.
    for (const type of types) counts[type === 'prflx' ? 'srflx' : type] += 1;
  } catch (thrown) {
    error = thrown instanceof Error ? thrown.message : String(thrown);
  }
  return {
    servers: listUrls(servers),
    hasTurn: hasTurn(servers),
    ...counts,
    gatheringMs: Math.round(performance.now() - startedAt),
    verdict: error ? `Ошибка проверки: ${error}` : judge(hasTurn(servers), counts),
    error,
  };
}

/** Asks the servers under which addresses others can reach this device. */
export async function findAddresses(
  servers: readonly IceServer[],
  { timeoutMs = PROBE_LIMIT_MS, untilRelay = false } = {},
): Promise<IceFindings> {
  const startedAt = performance.now();
  const probe = new RTCPeerConnection({ iceServers: [...servers], iceTransportPolicy: 'all' });
  const types: RTCIceCandidateType[] = [];
  let isLoginRefused = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    // The handlers are set and the clock starts right here, before setLocalDescription begins
    // gathering, so no candidate is missed.
    const found = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, timeoutMs);
      probe.onicecandidate = ({ candidate }) => {
        if (candidate?.type) types.push(candidate.type);
        // A null candidate marks the end of gathering. With untilRelay the first relay address is
        // enough, and the slower servers aren't waited for.
        if (!candidate || (untilRelay && candidate.type === 'relay')) resolve();
      };
      probe.onicecandidateerror = ({ url, errorCode, errorText }) => {
        // Only noted: the wait goes on, because another server may still accept the login.
        if (errorCode === LOGIN_REFUSED) isLoginRefused = true;
        if (errorCode === UNREACHABLE) return;
        appLog.warn('call', '[selfcheck] ICE error', { url, errorCode, errorText });
      };
    });
    // Gives the offer a section to gather for. Without one no candidates would come, and the probe
    // would sit out its whole time limit.
    probe.createDataChannel('probe');
    await probe.setLocalDescription(await probe.createOffer());
    await found;
    return { types, isLoginRefused, elapsedMs: performance.now() - startedAt };
  } finally {
    // Runs on success and on failure, so neither the timer nor the connection outlives the probe.
    clearTimeout(timer);
    probe.close();
  }
}

function judge(isTurnListed: boolean, { srflx, relay }: { srflx: number; relay: number }): string {
  // A relay address decides first, whatever else was found. The outside address matters only when
  // TURN is listed but gave no relay.
  if (relay > 0) return 'TURN отвечает – звонки соединятся и через мобильный интернет';
  if (!isTurnListed) {
    return 'TURN-сервера нет. Звонок соединится, только если оба в одной сети или у сети «мягкий» NAT. Включите TURN на своём сервере или впишите его в Параметры → Расширенные';
  }
  return srflx > 0
    ? 'TURN указан, но релей не выдал (неверный логин, порт закрыт или сервер молчит). Внешний адрес виден – часть звонков соединится'
    : 'Наружу не видно ничего, кроме своей сети: STUN не ответил. Проверьте интернет и firewall';
}
