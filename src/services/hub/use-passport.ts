import { VPN_BOT_LINK } from '../outside';
import { usePassportSnapshot, useTelegramHandle } from '../relay/binding';
import { useRelayConfigured } from '../relay/relay';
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
  const hasRelay = useRelayConfigured();
  return {
    handle: useTelegramHandle(),
    summary: usePassportSnapshot()?.services[service],
    // The VPN's bot confirms the binding, so without it there is none to speak of.
    texts: passportTexts(hasRelay && VPN_BOT_LINK !== ''),
  };
}
