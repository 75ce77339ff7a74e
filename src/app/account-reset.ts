import { removeToasts } from '../kit/toast';
import { revokeBlobUrls } from '../messaging/sending/own-files';
import { failQueuedTexts } from '../messaging/sending/send';
import { forgetSendProgress } from '../messaging/sending/send-progress';
import { omemoManager } from '../omemo/manager';
import type { SessionPlan } from '../session/plan';
import { clearAllChatDrafts } from '../ui/composer/drafts';

/**
 * What is dropped when another account comes or the user logs out. The steps begin in this order,
 * while the line is still there for goodbyes; the connection and the session store go last.
 */
export const ACCOUNT_RESET_STEPS: SessionPlan['accountReset'] = [
  omemoManager.forgetLogin,
  forgetSendProgress,
  revokeBlobUrls,
  removeToasts,
];

/** What is settled when the user logs out, while everything of the account is still there. */
export const LOGOUT_STEPS: SessionPlan['logout'] = [failQueuedTexts, clearAllChatDrafts];
