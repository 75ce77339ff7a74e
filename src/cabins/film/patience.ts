import type { FilmSync } from './sync';

/** A device that all wait for says so again within it, or counts as gone. */
const REPEAT_MS = 8000;
/** A line that gives nothing for so long may give nothing at all. */
const DATA_LIMIT_MS = 12_000;
/** Of one film, with all its breaks. */
const WHOLE_LIMIT_MS = 120_000;

/** What keeps this device from showing the film: it has yet to fetch the file, or what comes next of it. */
export type Trouble = 'file' | 'data' | null;

/** Lets the others wait for this device: not for long at once, and never for good. */
export class Patience {
  private spentMs = 0;
  private heldSince: number | null = null;
  private toldAt = 0;

  constructor(private readonly film: FilmSync) {}

  /** false when the others have waited in vain. `isAsking`: they should wait from now on. */
  look(trouble: Trouble, isAsking: boolean): boolean {
    const now = performance.now();
    if (!this.film.isHeldUp) {
      this.endHold(now);
      if (trouble && isAsking && this.spentMs < WHOLE_LIMIT_MS) this.hold(now);
      return true;
    }
    this.heldSince ??= now;
    const heldMs = now - this.heldSince;
    const isOver =
      this.spentMs + heldMs > WHOLE_LIMIT_MS || (trouble === 'data' && heldMs > DATA_LIMIT_MS);
    if (trouble && !isOver) {
      if (now - this.toldAt > REPEAT_MS) this.hold(now);
      return true;
    }
    this.endHold(now);
    this.film.release();
    return !isOver;
  }

  private hold(now: number): void {
    this.toldAt = now;
    this.film.hold();
  }

  private endHold(now: number): void {
    if (this.heldSince !== null) this.spentMs += now - this.heldSince;
    this.heldSince = null;
  }
}
