import { joinStanzaIds, stableIdOf } from '../../chats/message-ids';
import type { ChatMessage } from '../../chats/types';
import { type ParsedMessage, type ParseOptions, parseChatMessageEl } from '../receiving/parse';
import type { ArchiveItem } from './archive-query';

/** So many messages sent again are kept for the end of a page; others are asked for once more. */
const DEFERRED_RECOVERY_MAX = 128;

export interface ReadItem {
  /** Nothing when the message is not for the list. */
  parsed: ParsedMessage | null;
  /** It was understood all the same. */
  isConsumed: boolean;
}

type Rerun = () => Promise<ParsedMessage | null>;

/** Reads the messages of one archive. */
export function createArchiveReader(archive: string, options: ParseOptions) {
  const deferred: Rerun[] = [];

  return {
    /** Messages sent again; they replace others, which have to be stored first. */
    deferred,

    async read(item: ArchiveItem): Promise<ReadItem> {
      let isConsumed = false;
      const parsed = await parseChatMessageEl(item.message, {
        ...options,
        archiveTs: item.ts,
        deferRecoveryReplacement: (rerun) =>
          deferred.length < DEFERRED_RECOVERY_MAX && deferred.push(rerun) > 0,
        onControlConsumed: () => {
          isConsumed = true;
        },
      });
      return {
        parsed: parsed && { ...parsed, msg: archived(parsed.msg, item, archive) },
        isConsumed,
      };
    },
  };
}

/** The message with the id that the archive gave it, which stands beside the message only. */
function archived(message: ChatMessage, item: ArchiveItem, archive: string): ChatMessage {
  const { archiveId, message: stanza } = item;
  if (!archiveId) return { ...message, fromArchive: true };
  const hasOwnId = stableIdOf(stanza);
  return {
    ...message,
    // Otherwise the same message would be another one each time.
    id: hasOwnId ? message.id : archiveId,
    stanzaIds: joinStanzaIds(message.stanzaIds, [{ by: archive, id: archiveId }]),
    fromArchive: true,
  };
}
