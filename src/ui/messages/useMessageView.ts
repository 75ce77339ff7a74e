import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { compareMessages, messageDomId } from '../../chats/conversation';
import { useReadingPlace } from '../../chats/reading-place';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { loadOlderMam } from '../../messaging/archive/chat-pages';
import { appLog } from '../../platform/log';
import { useChatView } from '../parts/chat-view';
import { drawnRange, nextCentre, ROW_ESTIMATE_PX } from './drawn-rows';
import {
  createListView,
  END_ZONE_PX,
  type ListView,
  type RowPlace,
  type ViewPlace,
} from './list-view';
import { findMessage, firstUnread } from './row-facts';

const OLDER_ZONE_PX = 80;
const FAR_FROM_END_PX = 400;

interface MessageViewOptions {
  jid: BareJid;
  messages: readonly ChatMessage[];
  query: string;
  activeHit: string | null;
  /** The archive holds nothing older. */
  isComplete: boolean;
}

/** Decides which messages of an open chat have rows, and where the reader is among them. */
export function useMessageView(options: MessageViewOptions) {
  const { jid, messages, query, activeHit, isComplete } = options;
  const boxRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const gapRef = useRef<HTMLDivElement>(null);
  const viewRef = useRef<ListView>(null);
  const hasAskedForOlder = useRef(false);
  const [centre, setCentre] = useState<ChatMessage | null>(null);
  const [isFarFromEnd, setFarFromEnd] = useState(false);
  const [unread] = useState(() => useChatView.getState().unreadAtOpening);
  const [firstNew, setFirstNew] = useState<ChatMessage | null>(null);
  const jumpTarget = useChatView((chat) => chat.jumpTarget);

  const isJumpPending = unread > 0 && !firstNew;
  const found = isJumpPending ? firstUnread(messages, unread) : undefined;
  if (found) {
    setFirstNew(found);
    setCentre(found);
  }
  const range = drawnRange(messages, centre);

  function messageOf(row: HTMLElement): ChatMessage | undefined {
    const drawn = messages.slice(range.start, range.end);
    return drawn.find((message) => messageDomId(message) === row.id);
  }

  function show(message: ChatMessage, at: RowPlace, isFlashed: boolean): void {
    setCentre(message);
    viewRef.current?.show(messageDomId(message), at, isFlashed);
  }

  function goToStart(): void {
    const [oldest] = messages;
    if (oldest) show(oldest, 'start', false);
  }

  function goToEnd(): void {
    setCentre(null);
    viewRef.current?.follow();
  }

  async function loadOlder(): Promise<void> {
    const isLoading = useSession.getState().mamLoading[jid];
    if (isComplete || isLoading) return;
    hasAskedForOlder.current = true;
    const more = await loadOlderMam(jid);
    appLog.debug('mam', 'scroll load older', { peerJid: jid, more });
    if (more) hasAskedForOlder.current = false;
  }

  /** What arrives during a search, or before the jump to the first new message, moves nothing. */
  const isHeld = query !== '' || isJumpPending;

  function noteReading(place: ViewPlace): void {
    const seesNewest = place.below < END_ZONE_PX && !isHeld;
    const lastSeen = place.lastRow && messageOf(place.lastRow)?.id;
    const before = useReadingPlace.getState();
    if (seesNewest === before.seesNewest && (seesNewest || lastSeen === before.lastSeen)) return;
    useReadingPlace.setState({ seesNewest, lastSeen });
  }

  const handleMove = useEffectEvent((place: ViewPlace, isScrolled: boolean) => {
    // Whoever flies past reads nothing.
    if (!isScrolled) noteReading(place);
    setFarFromEnd(place.below > FAR_FROM_END_PX);
    const next = nextCentre(messages, range, place, messageOf);
    if (next) setCentre(next);
    // The last rows move on with every new message; what is being read stays.
    else if (!centre && !viewRef.current?.isFollowing() && place.firstRow) {
      setCentre(messageOf(place.firstRow) ?? null);
    }
    // One that failed isn't repeated until the reader comes here again.
    if (place.above >= OLDER_ZONE_PX) hasAskedForOlder.current = false;
    else if (isScrolled && !hasAskedForOlder.current) void loadOlder();
  });

  useLayoutEffect(() => {
    const [box, content, gap] = [boxRef.current, contentRef.current, gapRef.current];
    if (!box || !content || !gap) return;
    const view = createListView({ box, content, gap }, (place, isScrolled) =>
      handleMove(place, isScrolled),
    );
    viewRef.current = view;
    return view.stop;
  }, []);

  // A list that is drawn anew must not go back there, nor to what came while this one was open.
  useEffect(() => {
    const forget = () => useChatView.setState({ unreadAtOpening: 0 });
    forget();
    return forget;
  }, []);
  useLayoutEffect(() => {
    if (firstNew) viewRef.current?.show(messageDomId(firstNew), 'top', false);
  }, [firstNew]);

  const newest = messages.at(-1);
  const lastNewest = useRef(newest);
  const followNewest = useEffectEvent(() => {
    if (query || isJumpPending) return;
    if (newest?.mine) goToEnd();
    else if (viewRef.current?.followFromEnd()) setCentre(null);
  });
  useLayoutEffect(() => {
    const before = lastNewest.current;
    lastNewest.current = newest;
    // Where the last message was deleted, the one before it is nothing new.
    if (newest && (!before || compareMessages(before, newest) < 0)) followNewest();
  }, [newest]);

  // Whatever was drawn may have moved what is being read.
  useLayoutEffect(() => {
    viewRef.current?.setHeld(isHeld);
    viewRef.current?.refresh(range.start * ROW_ESTIMATE_PX);
  });

  const showHit = useEffectEvent((id: string) => {
    const message = findMessage(messages, id);
    if (message) show(message, 'top', false);
  });
  useEffect(() => {
    if (activeHit) showHit(activeHit);
  }, [activeHit]);

  const jump = useEffectEvent(({ id, from, at }: NonNullable<typeof jumpTarget>) => {
    // An answer of another client may name the message as the archive does.
    const message = findMessage(messages, id, from) ?? useSession.getState().findMessage(jid, id);
    if (message) show(message, at, true);
    useChatView.getState().endJump();
  });
  useEffect(() => {
    if (jumpTarget) jump(jumpTarget);
  }, [jumpTarget]);

  const handleScrollRequest = useEffectEvent(goToEnd);
  useEffect(() => {
    // By then the message that was just sent has its row.
    const goDown = () => requestAnimationFrame(() => requestAnimationFrame(handleScrollRequest));
    window.addEventListener('oc-scroll-bottom', goDown);
    return () => window.removeEventListener('oc-scroll-bottom', goDown);
  }, []);

  return {
    boxRef,
    contentRef,
    gapRef,
    range,
    isFarFromEnd,
    firstUnreadId: firstNew?.id,
    messageOf,
    goToStart,
    goToEnd,
  };
}
