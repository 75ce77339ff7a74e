interface Battery {
  /** From 0 to 1. */
  readonly level: number;
}

let battery: Battery | null = null;

/** In percent, where the browser tells it; the first answer takes a moment. */
export function readBattery(): number | undefined {
  if (!battery) void askBattery();
  return battery ? Math.round(battery.level * 100) : undefined;
}

async function askBattery(): Promise<void> {
  const { getBattery } = navigator as Navigator & { getBattery?: () => Promise<Battery> };
  battery = (await getBattery?.call(navigator).catch(() => null)) ?? null;
}
