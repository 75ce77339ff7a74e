import { lazy, Suspense, useEffect } from 'react';
import { useSession } from '../../chats/store';
import { isWeb } from '../../platform/detect';
import { useGuestMode } from '../../services/guest-mode';
import { iosHomeDone } from './home-screen';

const Banner = lazy(async () => ({ default: (await import('./InstallBanner')).InstallBanner }));

/** Below everything else: what a page that can be installed asks of its user. */
export function InstallPlace() {
  const hasAccount = useSession((session) => session.jid !== null);
  const isGuest = useGuestMode();
  // Whoever starts the page from an icon now has it also for a later version that asks for one.
  useEffect(() => void iosHomeDone(), []);
  if (!isWeb() || (isGuest && !hasAccount)) return null;
  return (
    <Suspense fallback={null}>
      <Banner />
    </Suspense>
  );
}
