import { takeArchiveResult } from '../messaging/archive/archive-query';
import { unwrapCarbon } from '../messaging/receiving/carbons';
import { handleDisplayedSyncEvent } from '../messaging/receiving/displayed-sync';
import { takeChatMessage, takeReactions } from '../messaging/receiving/incoming';
import { takeBeforeEntering, takeRepeatedChange } from '../messaging/rooms/missed';
import { handleMucPresence, takeRoomNews } from '../messaging/rooms/presence';
import { CALL_SIGNAL_NS } from '../omemo/call-signal-security';
import { omemoManager } from '../omemo/manager';
import { CONTROL_NS } from '../omemo/sealed-control';
import { callSignalReply, openCallSignal, openControl } from '../omemo/sealing';
import type { SessionPlan, StanzaRoute } from '../session/plan';
import { takeAvailability, takeSubscriptionPresence } from '../session/roster';
import { createSealedCallRequest, createSealedControlRoute } from '../session/sealed-control';

/** Who is offered what came sealed in a message, once it is open. */
const SEALED_CONTROLS: readonly StanzaRoute[] = [takeReactions];

/** Who is offered a call signal, once it is open. */
const CALL_SIGNALS: readonly StanzaRoute[] = [];

/** Who is offered an incoming stanza, in order; the first that takes it ends the matter. */
export const ROUTES: Pick<SessionPlan, 'presence' | 'message' | 'iqError' | 'requests'> = {
  presence: [handleMucPresence, takeSubscriptionPresence, takeAvailability],
  message: [
    takeArchiveResult,
    omemoManager.handlePubsubEvent,
    handleDisplayedSyncEvent,
    createSealedControlRoute({
      controlNs: CONTROL_NS,
      unwrapCarbon,
      openControl,
      routes: SEALED_CONTROLS,
    }),
    takeRoomNews,
    takeBeforeEntering,
    takeRepeatedChange,
    takeChatMessage,
  ],
  iqError: [],
  requests: [
    createSealedCallRequest({
      callNs: CALL_SIGNAL_NS,
      openCallSignal,
      routes: CALL_SIGNALS,
      callSignalReply,
    }),
  ],
};
