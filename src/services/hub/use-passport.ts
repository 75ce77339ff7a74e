/*
 * Gathers what a service's page knows of the user from the relay's hooks. All three run on every
 * render, as React demands; the summary is undefined while there is no snapshot.
 */
import { usePassportSnapshot, useTelegramHandle } from '../relay/binding';
import { useBindingOffered } from '../relay/relay';
import type { PassportService } from '../relay/snapshot';
import { passportTexts } from '../relay/texts';

export interface Passport {
  /** The bound Telegram name, or "". */
  handle: string;
  /** What the service's bot reports. */
  summary: PassportService | undefined;
  texts: ReturnType<typeof passportTexts>;
}

export function usePassport(service: 'vpn' | 'shop'): Passport {
  return {
    handle: useTelegramHandle(),
    summary: usePassportSnapshot()?.services[service],
    texts: passportTexts(useBindingOffered()),
  };
}
