/*
 * Invites the reader to the partner programme and leaves the way there to the caller's onOpen. The
 * offer line comes from the rank terms, so its rates follow them, and the art stands still for
 * readers who prefer reduced motion.
 */
import { Button } from '../../kit/Button';
import { EarnOrbitArt } from '../../visuals/scenes/EarnOrbitArt';
import { useReducedMotion } from '../../visuals/scenes/use-reduced-motion';
import { partnerOfferLine } from './terms';
import './EarnBanner.css';

export function EarnBanner({ onOpen }: { onOpen: () => void }) {
  const isStill = useReducedMotion();
  return (
    <section className="earn-banner" aria-label="Заработать">
      <EarnOrbitArt still={isStill} />
      <p className="service-kicker">Партнёрская программа</p>
      <Button kind="primary" icon="ingot" onClick={onOpen}>
        Заработать
      </Button>
      <p>{partnerOfferLine()}</p>
    </section>
  );
}
