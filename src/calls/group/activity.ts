type Entry = RTCStats & Readonly<Record<string, unknown>>;

/** Bytes and questions that have come from the other side until now; null when nobody counts them. */
export function inboundActivity(stats: readonly RTCStats[]): number | null {
  const entries = stats as readonly Entry[];
  const pairs = entries.filter(
    ({ type, nominated, state }) =>
      type === 'candidate-pair' && (nominated === true || state === 'succeeded'),
  );
  const transports = entries.filter(({ type }) => type === 'transport');
  const bytes = total(transports, 'bytesReceived') ?? total(pairs, 'bytesReceived');
  const questions = [total(pairs, 'requestsReceived'), total(pairs, 'responsesReceived')];
  const counted = [bytes, ...questions].filter((count) => count !== null);
  return counted.length > 0 ? counted.reduce((sum, count) => sum + count, 0) : null;
}

function total(entries: readonly Entry[], field: string): number | null {
  const counts = entries.map((entry) => entry[field]).filter((count) => typeof count === 'number');
  return counts.length > 0 ? counts.reduce((sum, count) => sum + count, 0) : null;
}
