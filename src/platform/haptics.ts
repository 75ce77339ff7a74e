import { phonePlugin } from '../bridge/mobile';

/** A light tick under the finger on phones; nobody waits for it, and nothing fails without it. */
export function hapticLight(): void {
  impact('LIGHT');
}

export function hapticMedium(): void {
  impact('MEDIUM');
}

export function hapticHeavy(): void {
  impact('HEAVY');
}

function impact(style: 'LIGHT' | 'MEDIUM' | 'HEAVY'): void {
  phonePlugin('Haptics')
    ?.impact({ style })
    .catch(() => undefined);
}
