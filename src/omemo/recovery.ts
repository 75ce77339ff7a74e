import type { RecoveryReplacement, RecoveryRequest } from '../chats/recovery-content';
import type { ChatMessage } from '../chats/types';

/** What brings back a message that did not open. */
interface MessageRecovery {
  /** Rebuilds the session with a peer; false when nothing is done about it. */
  maybeAutoRepair(peer: string): boolean;
  handleRecoveryRequest(peer: string, content: RecoveryRequest): Promise<boolean>;
  acceptRecoveryReplacement(peer: string, content: RecoveryReplacement): Promise<boolean>;
  waitForMessageRecoveryHistory(): Promise<boolean>;
  hasMessageRecoveryAuthorization(
    account: string,
    peer: string,
    messageId: string,
    messages: readonly ChatMessage[],
  ): boolean;
  getMessageRecoveryState(message: ChatMessage): 'idle' | 'waiting' | 'failed' | 'expired';
  /** Asks the sender to send a message again that did not open. Never fails. */
  requestMessageRecovery(peer: string, messageId: string): Promise<boolean>;
}

/** Nothing is repaired or asked for yet, and the answers say so. */
export const messageRecovery: MessageRecovery = {
  maybeAutoRepair: () => false,
  handleRecoveryRequest: async () => false,
  acceptRecoveryReplacement: async () => false,
  waitForMessageRecoveryHistory: async () => false,
  hasMessageRecoveryAuthorization: () => false,
  getMessageRecoveryState: () => 'idle',
  requestMessageRecovery: async () => false,
};
