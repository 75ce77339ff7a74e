import { provideSessionHooks } from '../chats/hooks';
import { copyText } from '../kit/clipboard';
import { loadOlderMam } from '../messaging/archive/chat-pages';
import { forgetChat, forgetMessages } from '../messaging/archive/forgotten';
import { deleteChatHistory } from '../messaging/archive/history';
import { neighbours, provideMessagingNeighbours } from '../messaging/neighbours';
import { receiveHeldMessage } from '../messaging/receiving/held-message';
import { openApproved, openKeyless } from '../messaging/receiving/open-locked';
import { removeBookmark } from '../messaging/rooms/bookmarks';
import { quitRoom } from '../messaging/rooms/join';
import { resetMucSendReady } from '../messaging/rooms/standing';
import {
  dropQueuedChat,
  dropQueuedText,
  hurryQueuedText,
  isPendingText,
  noteTextArrived,
} from '../messaging/sending/outbox';
import { BackupGateDialog } from '../omemo/BackupGateDialog';
import { ContactDevicesDialog } from '../omemo/ContactDevicesDialog';
import { omemoManager } from '../omemo/manager';
import { provideOmemoNeighbours } from '../omemo/neighbours';
import { isAuthenticatedControl, provideMessageEncryption, sealControl } from '../omemo/sealing';
import { provideLogCopy } from '../platform/log';
import { PassportScreen } from '../services/passport/PassportScreen';
import { provideSessionPlan } from '../session/plan';
import { SettingsDialog } from '../ui/settings/SettingsDialog';
import { provideShellSlots } from '../ui/shell/slots';
import { ACCOUNT_RESET_STEPS, LOGOUT_STEPS } from './account-reset';
import { ONLINE_STEPS } from './online';
import { ROUTES } from './routes';

/** Hands each layer what it needs of the layers above it. */
export function joinFeatures(): void {
  provideLogCopy(copyText);
  provideMessageEncryption(omemoManager);
  provideOmemoNeighbours({
    receiveHeldMessage,
    sendWaiting: hurryQueuedText,
    openApproved,
    openKeyless,
  });
  provideSessionHooks({
    dropQueuedChat,
    dropQueuedText,
    noteTextArrived,
    isPendingText,
    deleteChatHistory,
    forgetChat,
    forgetMessages,
    leaveMuc: quitRoom,
    removeBookmark,
    retryPendingMucDecrypt: omemoManager.retryPendingMucDecrypt,
  });
  provideMessagingNeighbours({
    encryption: {
      ...neighbours.encryption,
      ...omemoManager,
      sealControl,
      isAuthenticatedControl,
    },
  });
  provideSessionPlan({
    ...ROUTES,
    online: ONLINE_STEPS,
    connectionEnd: [resetMucSendReady],
    accountReset: ACCOUNT_RESET_STEPS,
    logout: LOGOUT_STEPS,
  });
  provideShellSlots({
    passport: PassportScreen,
    settingsDialog: SettingsDialog,
    contactDevices: ContactDevicesDialog,
    companions: [BackupGateDialog],
    loadOlderHistory: loadOlderMam,
  });
}
