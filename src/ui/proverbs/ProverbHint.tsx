import { useLayoutEffect, useRef } from 'react';
import './ProverbHint.css';

const LEAST_PASS_S = 16;
const S_PER_CHARACTER = 0.38;

/** A proverb that crawls through an empty text field. The field's box must be its containing block. */
export function ProverbHint({ proverb }: { proverb: string }) {
  const trackRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const track = trackRef.current;
    if (!track) return;
    const passS = Math.max(LEAST_PASS_S, S_PER_CHARACTER * proverb.length);
    const observer = new ResizeObserver(() => {
      track.style.animationDuration = `${passS * emptinessOf(track)}s`;
    });
    observer.observe(track);
    return () => observer.disconnect();
  }, [proverb]);
  return (
    <div className="proverb-hint" aria-hidden>
      {/* Begins anew with every proverb. The second copy follows the first without a gap. */}
      <div key={proverb} ref={trackRef} className="proverb-hint-track">
        {[0, 1].map((copy) => (
          <div key={copy}>
            <span>{proverb}</span>
          </div>
        ))}
      </div>
    </div>
  );
}

/** How much longer than its text a copy is. A wide field has a longer way, not a faster text. */
function emptinessOf(track: HTMLElement): number {
  const copy = track.firstElementChild;
  const text = copy?.firstElementChild;
  if (!copy || !text) return 1;
  return copy.getBoundingClientRect().width / text.getBoundingClientRect().width || 1;
}
