import { fetchDisplayedSync } from '../messaging/displayed-sync';
import type { SessionPlan } from '../session/plan';
import { announcePresence, enableCarbons } from '../session/presence';
import { loadRoster } from '../session/roster';

/**
 * What happens when a session comes online, one step after the other. The list of people comes
 * before the first presence, because the server answers that one with who is there, and nobody can
 * be shown online who is not on the list yet.
 */
export const ONLINE_STEPS: SessionPlan['online'] = [
  loadRoster,
  announcePresence,
  enableCarbons,
  fetchDisplayedSync,
];
