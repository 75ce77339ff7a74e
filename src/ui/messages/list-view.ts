import { motionReduced } from '../../visuals/motion';

/** So close to the newest message the reader counts as being there. */
const END_ZONE_PX = 80;
const MARGIN_PX = 8;
const FLASH_MS = 1600;

/** Where the reader is, in pixels. */
export interface ViewPlace {
  /** From the view to the beginning and to the end of the list. */
  above: number;
  below: number;
  /** The same as far as rows are drawn; negative beyond them. */
  drawnAbove: number;
  drawnBelow: number;
  height: number;
  /** The first row in view, if one is drawn there. */
  firstRow: HTMLElement | undefined;
}

export interface ListView {
  /** Rows have changed. */
  refresh(): void;
  /** Goes to the newest message and stays with it. */
  follow(): void;
  isFollowing(): boolean;
  /** As long as it is held, what arrives moves nothing. */
  setHeld(isHeld: boolean): void;
  /** Brings a row into view as soon as it is drawn, and may point it out there. */
  show(rowId: string, at: 'top' | 'middle', isFlashed: boolean): void;
  stop(): void;
}

type Goal = 'end' | { rowId: string; at: 'top' | 'middle'; isFlashed: boolean };

interface MeasuredRow {
  element: HTMLElement;
  top: number;
  bottom: number;
}

/**
 * Keeps the reader's place while rows come, go and grow around it: at the newest message, or at the
 * row that is being read. It measures and corrects right after the layout, so that no frame shows
 * the list moved. Scrolling between two layouts is only arithmetic.
 */
export function createListView(
  box: HTMLElement,
  content: HTMLElement,
  onMove: (place: ViewPlace, isScrolled: boolean) => void,
): ListView {
  let isFollowing = true;
  let isHeld = false;
  let goal: Goal | null = null;
  let rows: MeasuredRow[] = [];
  let contentHeight = 0;
  let viewHeight = 0;
  let scrollTop = 0;

  const observer = new ResizeObserver(settle);
  observer.observe(box);
  observer.observe(content);
  box.addEventListener('scroll', handleScroll, { passive: true });

  function handleScroll(): void {
    scrollTop = box.scrollTop;
    isFollowing = contentHeight - viewHeight - scrollTop < END_ZONE_PX;
    onMove(place(), true);
  }

  function settle(): void {
    if (box.clientHeight === 0) return;
    if (goal === 'end' || (!goal && isFollowing && !isHeld)) {
      moveTo(box.scrollHeight - box.clientHeight);
      goal = null;
    } else if (!reachGoalRow()) {
      keepPlace();
    }
    measure();
    onMove(place(), false);
  }

  /** Puts the row at the top of the view back to where it stood. */
  function keepPlace(): void {
    const distance = (row: MeasuredRow) => Math.abs(row.top - scrollTop);
    const kept = rows
      .filter(({ element }) => element.isConnected)
      .reduce<MeasuredRow | null>(
        (nearest, row) => (nearest && distance(nearest) <= distance(row) ? nearest : row),
        null,
      );
    if (kept) moveTo(box.scrollTop + offsetOf(kept.element) - (kept.top - scrollTop));
  }

  function reachGoalRow(): boolean {
    if (!goal || goal === 'end') return false;
    const row = document.getElementById(goal.rowId);
    if (!row) return false;
    if (goal.at === 'top') moveTo(box.scrollTop + offsetOf(row) - MARGIN_PX);
    else glideTo(row);
    if (goal.isFlashed) flash(row);
    goal = null;
    return true;
  }

  /** Scrolls a row into the middle of the view. */
  function glideTo(row: HTMLElement): void {
    const top = box.scrollTop + offsetOf(row);
    const middle = top - (box.clientHeight - row.offsetHeight) / 2;
    const distance = middle - box.scrollTop;
    // A long way would be a blur, and its rows aren't drawn: only its end is scrolled.
    if (Math.abs(distance) > box.clientHeight) {
      moveTo(middle - Math.sign(distance) * box.clientHeight);
    }
    box.scrollTo({ top: middle, behavior: motionReduced() ? 'instant' : 'smooth' });
  }

  // A place that is reached already isn't set: that would stop the wheel in its movement.
  function moveTo(top: number): void {
    if (Math.abs(top - box.scrollTop) >= 1) box.scrollTop = top;
  }

  function offsetOf(row: HTMLElement): number {
    return row.getBoundingClientRect().top - box.getBoundingClientRect().top;
  }

  function measure(): void {
    scrollTop = box.scrollTop;
    viewHeight = box.clientHeight;
    contentHeight = box.scrollHeight;
    const start = box.getBoundingClientRect().top - scrollTop;
    rows = Array.from(content.querySelectorAll<HTMLElement>('[data-msg-id]'), (element) => {
      const { top, bottom } = element.getBoundingClientRect();
      return { element, top: top - start, bottom: bottom - start };
    });
  }

  function place(): ViewPlace {
    const end = scrollTop + viewHeight;
    return {
      above: scrollTop,
      below: contentHeight - end,
      drawnAbove: scrollTop - (rows[0]?.top ?? 0),
      drawnBelow: (rows.at(-1)?.bottom ?? 0) - end,
      height: viewHeight,
      firstRow: rows.find(({ top, bottom }) => bottom > scrollTop && top < end)?.element,
    };
  }

  /** A newly observed element is always reported, also when only its parts have moved. */
  function refresh(): void {
    observer.unobserve(content);
    observer.observe(content);
  }

  return {
    refresh,
    follow() {
      isFollowing = true;
      goal = 'end';
      refresh();
    },
    isFollowing: () => isFollowing,
    setHeld(held) {
      isHeld = held;
    },
    show(rowId, at, isFlashed) {
      goal = { rowId, at, isFlashed };
      isFollowing = false;
      refresh();
    },
    stop() {
      observer.disconnect();
      box.removeEventListener('scroll', handleScroll);
    },
  };
}

/** Lights a row up for a moment, also one that is still fading. */
function flash(row: HTMLElement): void {
  row.classList.remove('msg-flash');
  // Only a layout in between makes the animation start again.
  void row.offsetWidth;
  row.classList.add('msg-flash');
  setTimeout(() => row.classList.remove('msg-flash'), FLASH_MS);
}
