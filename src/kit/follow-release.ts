/**
 * For the `ref` of a slider: hears when the user lets go of it. React tells of every move; only the
 * browser's own event tells of the last one.
 */
export function followRelease(onRelease: (value: number) => void) {
  return (slider: HTMLInputElement | null) => {
    if (!slider) return;
    const release = () => onRelease(slider.valueAsNumber);
    slider.addEventListener('change', release);
    return () => slider.removeEventListener('change', release);
  };
}
