import { useEffect } from 'react';
import { useSession } from '../../chats/store';
import { useFetchedPart } from '../../kit/fetched-part';
import { isWeb } from '../../platform/detect';
import { useGuestMode } from '../../services/guest-mode';
import { iosHomeDone } from './home-screen';

/** Below everything else: what a page that can be installed asks of its user. */
export function InstallPlace() {
  const hasAccount = useSession((session) => session.jid !== null);
  const isGuest = useGuestMode();
  // Whoever starts the page from an icon now has it also for a later version that asks for one.
  useEffect(() => void iosHomeDone(), []);
  return isWeb() && (hasAccount || !isGuest) ? <FetchedBanner /> : null;
}

/** A line that breaks just then costs no more than the banner. */
function FetchedBanner() {
  const Banner = useFetchedPart(loadBanner);
  return Banner && <Banner />;
}

async function loadBanner() {
  return (await import('./InstallBanner')).InstallBanner;
}
