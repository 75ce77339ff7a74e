interface Point {
  clientX: number;
  clientY: number;
}

/** A swipe is this many times as wide as high. */
const FLATNESS = 1.5;

/** Reports at most one horizontal swipe for each touch. */
export function createSwipeDetector(options: {
  /** In pixels. */
  threshold?: number;
  onSwipe: (direction: 'left' | 'right') => void;
}) {
  const { threshold = 60, onSwipe } = options;
  let from: Point | null = null;
  return {
    start({ clientX, clientY }: Point) {
      from = { clientX, clientY };
    },
    move({ clientX, clientY }: Point) {
      if (!from) return;
      const right = clientX - from.clientX;
      const distance = Math.abs(right);
      if (distance <= threshold || distance <= FLATNESS * Math.abs(clientY - from.clientY)) return;
      from = null;
      onSwipe(right > 0 ? 'right' : 'left');
    },
    end() {
      from = null;
    },
  };
}
