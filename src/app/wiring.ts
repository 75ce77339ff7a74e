import { copyText } from '../kit/clipboard';
import { provideReportUser } from '../kit/problem-report';
import { provideLogCopy } from '../platform/log';
import { provideSessionPlan } from '../session/plan';
import { useSession } from '../session/store';
import { provideContactLevels } from '../visuals/avatar';
import { ACCOUNT_RESET_STEPS } from './account-reset';
import { ONLINE_STEPS } from './online';
import { ROUTES } from './routes';

/** Hands each layer what it needs of the layers above it. */
export function joinFeatures(): void {
  provideLogCopy(copyText);
  provideReportUser(() => useSession.getState().jid);
  provideContactLevels({
    contacts: () => useSession.getState().contacts,
    subscribe: useSession.subscribe,
  });
  provideSessionPlan({ ...ROUTES, online: ONLINE_STEPS, accountReset: ACCOUNT_RESET_STEPS });
}
