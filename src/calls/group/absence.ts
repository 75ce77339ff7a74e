/** How long somebody who has vanished is waited for. */
export const RETURN_LIMIT_MS = 60_000;
const CHECK_MS = 4_000;
/** So many looks in a row at which nothing had come from him. */
const SILENT_CHECKS = 3;

type Entry = RTCStats & Readonly<Record<string, unknown>>;

interface AbsenceNeeds {
  readStats(): Promise<readonly RTCStats[] | null | undefined>;
  onChange(): void;
  /** He won't come back. */
  onGone(): void;
}

/** Waits for somebody who doesn't show in the call any more, as long as something still comes from him. */
export class Absence {
  /** Nothing does. */
  isSilent = false;
  private isOver = false;

  constructor(private readonly needs: AbsenceNeeds) {
    void this.listen();
  }

  end(): void {
    this.isOver = true;
  }

  private async listen(): Promise<void> {
    const since = performance.now();
    let before: number | null = null;
    let silentChecks = 0;
    while (silentChecks < SILENT_CHECKS && performance.now() - since < RETURN_LIMIT_MS) {
      await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
      const stats = await this.needs.readStats();
      if (this.isOver) return;
      const now = stats ? inboundActivity(stats) : null;
      const isSilent = before !== null && now !== null && now <= before;
      silentChecks = isSilent ? silentChecks + 1 : 0;
      before = now;
      if (isSilent === this.isSilent) continue;
      this.isSilent = isSilent;
      this.needs.onChange();
    }
    this.needs.onGone();
  }
}

/** Bytes and questions that have come from the other side until now; null when nobody counts them. */
function inboundActivity(stats: readonly RTCStats[]): number | null {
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
