import { handleDisplayedSyncEvent } from '../messaging/displayed-sync';
import type { SessionPlan } from '../session/plan';
import { takeAvailability, takeSubscriptionPresence } from '../session/roster';

/** Who is offered an incoming stanza, in order; the first that takes it ends the matter. */
export const ROUTES: Pick<SessionPlan, 'presence' | 'message' | 'iqError' | 'requests'> = {
  presence: [takeSubscriptionPresence, takeAvailability],
  message: [handleDisplayedSyncEvent],
  iqError: [],
  requests: [],
};
