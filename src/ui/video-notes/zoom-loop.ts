const PAUSE_MS = 60;

/**
 * Sets a camera's zoom one value after the other: of those that come while it is busy only the
 * newest counts. `onRefused` ends it.
 */
export function createZoomLoop(
  apply: (zoom: number) => Promise<void>,
  onRefused: (error: unknown) => void,
): (zoom: number) => void {
  let pending: number | null = null;
  let isRunning = false;

  async function run(): Promise<void> {
    isRunning = true;
    try {
      while (pending !== null) {
        const zoom = pending;
        pending = null;
        await apply(zoom);
        await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      }
    } catch (error) {
      pending = null;
      onRefused(error);
    } finally {
      isRunning = false;
    }
  }

  return (zoom) => {
    pending = zoom;
    if (!isRunning) void run();
  };
}
