/*
 * Samples the engine's statistics every five seconds and logs what has grown since the sample
 * before. Each tick digests the numbers, notes a new network path, counts silent ticks and tells
 * onPicture whether video comes in. The last sample, the path and the silence count live in the
 * closure, so each call of reportHeartbeat keeps its own. Aborting life stops the timer, and a
 * tick still waiting for its statistics then drops them.
 */
import {
  type CallStats,
  callStatsSummary,
  describeCandidatePair,
  digestCallStats,
  formatByteCount,
} from './call-stats';
import type { MediaEngine } from './engine';
import type { LogStep } from './report';

const TICK_MS = 5_000;
/** 15 seconds without a sound are no pause in the talk: packets come in silence, too. */
const SILENT_TICKS = 3;

/**
 * Gives null without an engine, and when the engine is closed or its statistics can't be read.
 */
export async function sampleStats(engine: MediaEngine | undefined): Promise<CallStats | null> {
  const stats = await engine?.readStats();
  return stats ? digestCallStats(stats) : null;
}

/**
 * Writes into the report how a connected call fares, until `life` ends. While sound arrives, it also
 * says whether a picture does.
 */
export function reportHeartbeat(
  engine: MediaEngine,
  life: AbortSignal,
  log: LogStep,
  onPicture: (isArriving: boolean) => void,
): void {
  let last: CallStats | null = null;
  let path = '';
  let silentTicks = 0;

  async function tick(): Promise<void> {
    const stats = await sampleStats(engine);
    if (!stats || life.aborted) return;
    const before = last;
    last = stats;
    // Stands before the early return, so the path is logged from the first sample, which has
    // nothing to be compared with.
    notePath(stats);
    if (!before) return;
    const packets = grown(stats.audioPacketsRecv, before.audioPacketsRecv);
    const videoBytes = grown(stats.videoBytesRecv, before.videoBytesRecv);
    // Silence needs both to be low: while video flows, missing sound isn't counted. The limits
    // apply to the growth between two samples.
    noteSilence(packets < 5 && videoBytes < 200, stats);
    // Without sound nothing is said about the picture, since the whole connection may have
    // stalled.
    if (packets >= 5) onPicture(videoBytes > 0);
    const lost = grown(stats.audioPacketsLost, before.audioPacketsLost);
    // 95 packets received and 5 lost make 5%, enough for a warning below. The check for zero keeps
    // NaN out.
    const loss = packets + lost > 0 ? Math.round((lost / (packets + lost)) * 100) : 0;
    const { rttMs = 0 } = stats;
    const parts = [
      `приём +${formatByteCount(grown(stats.bytesRecvAll, before.bytesRecvAll))}`,
      `отдача +${formatByteCount(grown(stats.bytesSentAll, before.bytesSentAll))}`,
      `пакетов звука +${packets}`,
      ...(rttMs ? [`задержка ${rttMs}мс`] : []),
      ...(loss > 0 ? [`потери ${loss}%`] : []),
    ];
    log(loss >= 5 || rttMs >= 400 ? 'warn' : 'info', `связь: ${parts.join(', ')}`);
  }

  function notePath(stats: CallStats): void {
    const { localType, remoteType } = stats;
    const now = describeCandidatePair(stats);
    // Without either type the text would be just "? ↔ ?", so it isn't remembered as a path.
    if ((!localType && !remoteType) || now === path) return;
    const isRelayed = localType === 'relay' || remoteType === 'relay';
    const how = isRelayed ? 'через TURN, работает и на мобильном интернете' : 'напрямую';
    if (path) log('warn', `путь звука сменился: ${now}`);
    else log(isRelayed ? 'ok' : 'info', `путь звука: ${now} – ${how}`);
    path = now;
  }

  function noteSilence(isSilent: boolean, stats: CallStats): void {
    const summary = () => callStatsSummary(stats);
    if (!isSilent) {
      // Says that sound is back only if its absence was logged; shorter gaps pass without a word.
      if (silentTicks >= SILENT_TICKS) {
        log('ok', 'звук от собеседника пошёл', summary());
      }
      silentTicks = 0;
      return;
    }
    silentTicks += 1;
    // Equality and not "at least", so a long silence is logged once.
    if (silentTicks !== SILENT_TICKS) return;
    const fault = 'звук от собеседника не идёт 15 секунд (связь есть, а пакетов звука нет)';
    log('error', fault, summary());
  }

  // Takes the base sample at once instead of after the first interval.
  void tick();
  const timer = setInterval(() => void tick(), TICK_MS);
  life.addEventListener('abort', () => clearInterval(timer));
}

/**
 * A counter that is missing or has fallen gives 0, not negative growth. With nothing before, the
 * whole current count is the growth.
 */
function grown(now = 0, before = 0): number {
  return Math.max(0, now - before);
}
