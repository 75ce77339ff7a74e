/**
 * Turns the flat list of entries from the browser's getStats into one CallStats record, and such a
 * record into Russian text for the report. The digest indexes the entries by id, finds the
 * candidate pair in use and follows its ids to the two candidates. Entries are untyped, so raw
 * values pass through small readers that turn an unusable one into undefined, and such fields are
 * then left out: a missing key means "not told", while 0 is a real measurement. Nothing is kept
 * between calls, and byte and packet counts are running totals, so a rate takes the difference of
 * two digests.
 */
const CANDIDATE_LABELS: Readonly<Record<string, string>> = {
  relay: 'реле',
  srflx: 'внешний',
  prflx: 'внешний',
  host: 'своя сеть',
};

/** How a connection fares at one moment. What the browser doesn't tell is missing. */
export interface CallStats {
  selectedPairId?: string;
  localType?: string;
  remoteType?: string;
  /**
   * With the port as "address:port" when the browser tells one, else the address alone.
   */
  localAddr?: string;
  remoteAddr?: string;
  protocol?: string;
  networkType?: string;
  /**
   * Rounded to whole milliseconds from the seconds that the browser reports.
   */
  rttMs?: number;
  /** On the pair of addresses in use. */
  bytesRecv?: number;
  bytesSent?: number;
  /**
   * Summed over every candidate pair in the report, so traffic still counts after the connection
   * has moved to another pair.
   */
  bytesRecvAll?: number;
  bytesSentAll?: number;
  /** Where most has come from, when it isn't the pair in use. */
  otherRecvPair?: string;
  audioPacketsRecv?: number;
  audioBytesRecv?: number;
  audioPacketsLost?: number;
  audioJitterMs?: number;
  /** Of what comes in, else of the own microphone; 0 to 1. */
  audioLevel?: number;
  remoteAudioLevel?: number;
  localAudioLevel?: number;
  audioPacketsSent?: number;
  audioBytesSent?: number;
  videoBytesRecv?: number;
  videoFramesRecv?: number;
  videoWidth?: number;
  videoHeight?: number;
}

type Entry = Readonly<Record<string, unknown>>;
/**
 * Picked from CallStats, so a whole record can be passed to describeCandidatePair as well as the
 * bare result of pathOf.
 */
type PairPath = Pick<
  CallStats,
  'localType' | 'localAddr' | 'remoteType' | 'remoteAddr' | 'protocol' | 'networkType'
>;

export function digestCallStats(stats: readonly object[]): CallStats {
  const entries = stats as readonly Entry[];
  const byId = new Map(entries.map((entry) => [entry.id, entry]));
  const pairs = entries.filter(({ type }) => type === 'candidate-pair');
  const selected = selectedPair(entries, pairs, byId);
  // Starts from undefined and compares strictly: a pair that has received nothing can't win, and
  // on a tie the earlier one stays. With no bytes anywhere there is no busiest pair.
  const busiest = pairs.reduce<Entry | undefined>(
    (most, pair) => (amount(pair.bytesReceived) > amount(most?.bytesReceived) ? pair : most),
    undefined,
  );
  const inbound = lastOf(entries, 'inbound-rtp', 'audio');
  const outbound = lastOf(entries, 'outbound-rtp', 'audio');
  const video = lastOf(entries, 'inbound-rtp', 'video');
  // Compares with undefined and not for truth, so a silent microphone with level 0 counts as
  // found.
  const localAudioLevel = entries
    .filter(({ type, kind }) => type === 'media-source' && kind === 'audio')
    .map(({ audioLevel }) => number(audioLevel))
    .find((level) => level !== undefined);
  const remoteAudioLevel = number(inbound?.audioLevel);

  // The two totals are added only when there are pairs; otherwise sum would give 0 and look like a
  // measurement. The other pair is described without its network type, and only when it isn't the
  // selected one.
  return withoutGaps({
    selectedPairId: text(selected?.id),
    ...(selected && pathOf(selected, byId)),
    rttMs: milliseconds(selected?.currentRoundTripTime),
    bytesRecv: number(selected?.bytesReceived),
    bytesSent: number(selected?.bytesSent),
    ...(pairs.length > 0 && {
      bytesRecvAll: sum(pairs, 'bytesReceived'),
      bytesSentAll: sum(pairs, 'bytesSent'),
    }),
    otherRecvPair:
      busiest && busiest !== selected
        ? describeCandidatePair({ ...pathOf(busiest, byId), networkType: undefined })
        : undefined,
    audioPacketsRecv: number(inbound?.packetsReceived),
    audioBytesRecv: number(inbound?.bytesReceived),
    audioPacketsLost: number(inbound?.packetsLost),
    audioJitterMs: milliseconds(inbound?.jitter),
    audioLevel: remoteAudioLevel ?? localAudioLevel,
    remoteAudioLevel,
    localAudioLevel,
    audioPacketsSent: number(outbound?.packetsSent),
    audioBytesSent: number(outbound?.bytesSent),
    videoBytesRecv: number(video?.bytesReceived),
    videoFramesRecv: number(video?.framesDecoded),
    videoWidth: number(video?.frameWidth),
    videoHeight: number(video?.frameHeight),
  });
}

/** For the report that people read. */
export function callStatsSummary(stats: CallStats): Readonly<Record<string, string | number>> {
  const { rttMs, bytesRecv, bytesSent, bytesRecvAll, videoBytesRecv, audioJitterMs } = stats;
  // A width that is missing or 0 gives no size. It is appended to the video bytes, such as ",
  // 1280x720", so without those it isn't shown.
  const size = stats.videoWidth ? `, ${stats.videoWidth}x${stats.videoHeight}` : '';
  const bytes = (count: number | undefined) =>
    count === undefined ? undefined : formatByteCount(count);
  // The total over all pairs appears only when it differs from that of the pair in use. Received
  // audio packets fall back to 0 instead of dropping out, so a report about silence still shows
  // that number.
  return withoutGaps({
    путь: stats.localType || stats.remoteType ? describeCandidatePair(stats) : undefined,
    задержка: rttMs === undefined ? undefined : `${rttMs}мс`,
    принято: bytes(bytesRecv),
    отдано: bytes(bytesSent),
    принятоПоВсемПарам: bytesRecvAll === bytesRecv ? undefined : bytes(bytesRecvAll),
    большеВсегоПришлоПо: stats.otherRecvPair,
    пакетовЗвукаПринято: stats.audioPacketsRecv ?? 0,
    пакетовЗвукаОтдано: stats.audioPacketsSent,
    потеряноПакетов: stats.audioPacketsLost,
    дрожание: audioJitterMs === undefined ? undefined : `${audioJitterMs}мс`,
    уровеньЗвука: stats.audioLevel?.toFixed(3),
    видео: videoBytesRecv === undefined ? undefined : `${formatByteCount(videoBytesRecv)}${size}`,
  });
}

/**
 * A relay at this end and a host at the other over udp on wifi give "реле ↔ своя сеть по udp
 * (wifi)". The heartbeat compares these strings to notice a changed path, so a new detail in here
 * also counts as a change there.
 */
export function describeCandidatePair(path: PairPath): string {
  // A type without a label is shown as it is, and a missing one as "?". The filter drops an empty
  // address together with its space.
  const end = (type = '', address = '') =>
    [CANDIDATE_LABELS[type] ?? (type || '?'), address].filter(Boolean).join(' ');
  const protocol = path.protocol ? ` по ${path.protocol}` : '';
  const network = path.networkType ? ` (${path.networkType})` : '';
  const local = end(path.localType, path.localAddr);
  return `${local} ↔ ${end(path.remoteType, path.remoteAddr)}${protocol}${network}`;
}

/**
 * Steps are powers of 1024: 1536 gives "2 КБ" and 1572864 gives "1.5 МБ". A negative count is
 * shown as 0.
 */
export function formatByteCount(count: number): string {
  if (count < 1024) return `${Math.max(0, Math.round(count))} Б`;
  if (count < 1024 ** 2) return `${(count / 1024).toFixed(0)} КБ`;
  return `${(count / 1024 ** 2).toFixed(1)} МБ`;
}

function selectedPair(
  entries: readonly Entry[],
  pairs: readonly Entry[],
  byId: ReadonlyMap<unknown, Entry>,
): Entry | undefined {
  // The transport entry names its pair by id. Transports whose id leads to no entry are skipped,
  // so one without a pair doesn't hide another that has one.
  const named = entries
    .filter(({ type }) => type === 'transport')
    .map(({ selectedCandidatePairId }) => byId.get(selectedCandidatePairId))
    .find(Boolean);
  // Where no transport names a pair, the first in report order that is nominated or has succeeded
  // is taken; either is enough.
  return named ?? pairs.find(({ nominated, state }) => nominated || state === 'succeeded');
}

/**
 * Protocol and network type come from the local candidate alone. A candidate missing from the
 * report leaves its fields undefined.
 */
function pathOf(pair: Entry, byId: ReadonlyMap<unknown, Entry>): PairPath {
  const local = byId.get(pair.localCandidateId);
  const remote = byId.get(pair.remoteCandidateId);
  return {
    localType: text(local?.candidateType),
    localAddr: addressOf(local),
    remoteType: text(remote?.candidateType),
    remoteAddr: addressOf(remote),
    protocol: text(local?.protocol),
    networkType: text(local?.networkType),
  };
}

function addressOf(candidate: Entry | undefined): string | undefined {
  // Some browsers give the address under the older name ip.
  const address = text(candidate?.address) ?? text(candidate?.ip);
  const port = number(candidate?.port);
  return address && port !== undefined ? `${address}:${port}` : address;
}

/**
 * With several streams of one kind the last listed is used; their counts aren't added up.
 */
function lastOf(entries: readonly Entry[], type: string, kind: string): Entry | undefined {
  return entries.findLast((entry) => entry.type === type && entry.kind === kind);
}

function sum(entries: readonly Entry[], field: string): number {
  return entries.reduce((total, entry) => total + amount(entry[field]), 0);
}

/**
 * Lets 0 through, but neither NaN, infinity nor a number written as text.
 */
function number(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

/**
 * For sums and comparisons, where a missing value has to count as 0.
 */
const amount = (value: unknown): number => number(value) ?? 0;

/**
 * 0.0456 seconds become 46.
 */
function milliseconds(seconds: unknown): number | undefined {
  const value = number(seconds);
  return value === undefined ? undefined : Math.round(value * 1000);
}

/**
 * An empty string counts as missing, so the ?? in addressOf moves on to the next field.
 */
function text(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

function withoutGaps<Fields extends object>(
  fields: Fields,
): { [K in keyof Fields]: NonNullable<Fields[K]> } {
  // Drops undefined alone; 0 stays, which keeps "none" apart from "unknown".
  const known = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(known) as { [K in keyof Fields]: NonNullable<Fields[K]> };
}
