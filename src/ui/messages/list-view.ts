import { motionReduced } from '../../visuals/motion';

/** So close to the newest message the reader counts as being there. */
export const END_ZONE_PX = 80;
const MARGIN_PX = 8;
const FLASH_MS = 1600;
/** After so long without a movement the list counts as still. */
const STILL_MS = 150;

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
  /** The last one whose end is in view. */
  lastRow: HTMLElement | undefined;
}

export interface ListView {
  /** Rows have changed. `above` is the height that stands for those before the first one drawn. */
  refresh(above: number): void;
  /** Goes to the newest message and stays with it. */
  follow(): void;
  /**
   * Stays with the newest message if the reader is there, and says whether it does. While all of a
   * short list is in view, no scrolling tells of it.
   */
  followFromEnd(): boolean;
  isFollowing(): boolean;
  /** As long as it is held, what arrives moves nothing. */
  setHeld(isHeld: boolean): void;
  /** Brings a row into view as soon as it is drawn, and may point it out there. */
  show(rowId: string, at: RowPlace, isFlashed: boolean): void;
  stop(): void;
}

interface ListElements {
  /** Scrolls. */
  box: HTMLElement;
  content: HTMLElement;
  /** Stands in the place of the rows before the first one drawn. */
  gap: HTMLElement;
}

/** Where a row comes to stand; 'start' shows all that the list has above it as well. */
export type RowPlace = 'start' | 'top' | 'middle';

type Goal = 'end' | { rowId: string; at: RowPlace; isFlashed: boolean };

interface MeasuredRow {
  element: HTMLElement;
  /** From the beginning of the list. */
  top: number;
  bottom: number;
}

/**
 * Keeps the reader's place while rows come, go and grow around it: at the newest message, or at the
 * row that is being read. It measures and corrects before anything is painted, so that no frame
 * shows the list moved. Scrolling itself is only arithmetic.
 */
export function createListView(
  { box, content, gap }: ListElements,
  onMove: (place: ViewPlace, isScrolled: boolean) => void,
): ListView {
  let isFollowing = true;
  let isHeld = false;
  let goal: Goal | null = null;
  let rows: MeasuredRow[] = [];
  let contentHeight = 0;
  let viewHeight = 0;
  let scrollTop = 0;
  let gapHeight = 0;
  /** Runs as long as the list is moved, by a hand or by the browser's animation. */
  let movement: ReturnType<typeof setTimeout> | undefined;

  // Pictures and fonts come late.
  const observer = new ResizeObserver(settle);
  observer.observe(box);
  observer.observe(content);
  box.addEventListener('scroll', handleScroll, { passive: true });

  function handleScroll(): void {
    // A phone that is turned, or its keyboard, has moved the list. The observer is about to hear of it.
    if (box.clientHeight !== viewHeight) return;
    noteMovement();
    // Who scrolls has given up waiting for a row.
    goal = null;
    scrollTop = box.scrollTop;
    isFollowing = isAtEnd();
    onMove(place(), true);
  }

  function isAtEnd(): boolean {
    return contentHeight - viewHeight - scrollTop < END_ZONE_PX;
  }

  function noteMovement(): void {
    clearTimeout(movement);
    movement = setTimeout(() => {
      movement = undefined;
      refresh(gapHeight);
    }, STILL_MS);
  }

  function refresh(above: number): void {
    gapHeight = above;
    if (movement) keepMoving();
    else gap.style.height = `${above}px`;
    settle();
  }

  /**
   * Setting the place of a moving list would end its movement, or be undone by it. So the gap takes
   * in what has changed above the reader, and gets its proper height when the list is still.
   */
  function keepMoving(): void {
    const kept = keptRow();
    const height = kept ? gap.offsetHeight - shiftOf(kept) : gapHeight;
    gap.style.height = `${height >= gapHeight / 2 ? height : gapHeight}px`;
  }

  function settle(): void {
    if (box.clientHeight === 0) return;
    if (goal === 'end' || (!goal && isFollowing && !isHeld)) {
      moveTo(box.scrollHeight - box.clientHeight);
      goal = null;
    } else if (!reachGoalRow()) {
      const kept = keptRow();
      if (kept) moveTo(box.scrollTop + shiftOf(kept));
    }
    measure();
    // On the way to another place nothing has to be done for this one.
    if (!goal) onMove(place(), false);
  }

  /** Of the rows that are still there the one nearest to the top of the view. */
  function keptRow(): MeasuredRow | null {
    const distance = (row: MeasuredRow) => Math.abs(row.top - scrollTop);
    return rows
      .filter(({ element }) => element.isConnected)
      .reduce<MeasuredRow | null>(
        (nearest, row) => (nearest && distance(nearest) <= distance(row) ? nearest : row),
        null,
      );
  }

  /** How far a row has been pushed down since it was measured. */
  function shiftOf({ element, top }: MeasuredRow): number {
    return topOf(element) - top;
  }

  function reachGoalRow(): boolean {
    if (!goal || goal === 'end') return false;
    const { rowId, at, isFlashed } = goal;
    const row = document.getElementById(rowId);
    if (!row) return false;
    goal = null;
    if (at === 'start') moveTo(0);
    else if (at === 'top') moveTo(topOf(row) - MARGIN_PX);
    else glideTo(topOf(row) - (box.clientHeight - row.offsetHeight) / 2);
    if (isFlashed) flash(row);
    return true;
  }

  function glideTo(top: number): void {
    const distance = top - box.scrollTop;
    // A long way would be a blur, and its rows aren't drawn: only its end is scrolled.
    if (Math.abs(distance) > box.clientHeight) moveTo(top - Math.sign(distance) * box.clientHeight);
    noteMovement();
    box.scrollTo({ top, behavior: motionReduced() ? 'instant' : 'smooth' });
  }

  function moveTo(top: number): void {
    if (Math.abs(top - box.scrollTop) >= 1) box.scrollTop = top;
  }

  function topOf(row: HTMLElement): number {
    return row.getBoundingClientRect().top - box.getBoundingClientRect().top + box.scrollTop;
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
      lastRow: rows.findLast(({ bottom }) => bottom > scrollTop && bottom <= end)?.element,
    };
  }

  return {
    refresh,
    follow() {
      isFollowing = true;
      goal = 'end';
      settle();
    },
    followFromEnd() {
      if (!goal && isAtEnd()) isFollowing = true;
      return isFollowing;
    },
    isFollowing: () => isFollowing,
    setHeld(held) {
      isHeld = held;
    },
    show(rowId, at, isFlashed) {
      goal = { rowId, at, isFlashed };
      isFollowing = false;
      settle();
    },
    stop() {
      clearTimeout(movement);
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
