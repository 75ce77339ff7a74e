import './ProverbHint.css';

const LEAST_PASS_S = 16;
const S_PER_CHARACTER = 0.38;

/** A proverb that crawls through an empty text field. The field's box must be its containing block. */
export function ProverbHint({ proverb }: { proverb: string }) {
  const passS = Math.max(LEAST_PASS_S, S_PER_CHARACTER * proverb.length);
  return (
    <div className="proverb-hint" aria-hidden>
      {/* Begins anew with every proverb. The second copy follows the first without a gap. */}
      <div key={proverb} className="proverb-hint-track" style={{ animationDuration: `${passS}s` }}>
        <span>{proverb}</span>
        <span>{proverb}</span>
      </div>
    </div>
  );
}
