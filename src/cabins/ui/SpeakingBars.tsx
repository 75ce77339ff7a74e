/** Dances beside the face of whoever is heard. */
export function SpeakingBars() {
  return (
    <span className="cabin-bars" aria-hidden>
      <i />
      <i />
      <i />
    </span>
  );
}
