import { getMobileRuntime } from '../bridge/mobile';

/** A light tick under the finger on phones; nobody waits for it, and nothing fails without it. */
export function hapticLight(): void {
  getMobileRuntime()
    ?.Haptics?.impact({ style: 'LIGHT' })
    .catch(() => undefined);
}
