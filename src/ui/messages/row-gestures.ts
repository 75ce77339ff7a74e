import {
  type KeyboardEvent,
  type MouseEvent,
  type TouchEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import type { ChatMessage } from '../../chats/types';
import { createLongPress, pointOf } from '../../kit/long-press';
import { DEFAULT_REACTION } from '../../messaging/sending/reaction-emojis';
import { hapticLight } from '../../platform/haptics';
import { requestComposerFocus, returnToComposer } from '../parts/focus';
import { useListState } from '../parts/list-state';
import { useReply } from '../parts/reply';
import type { ChatFacts } from './chat-facts';
import { reactTo } from './react-to';

const DOUBLE_TAP_MS = 300;
const SWIPE_PX = 70;
const SWIPE_SLOPE = 1.8;
/** From the corner of a message to the menu that a key has opened. */
const KEY_MENU_PX = 24;

const OWN_USE = 'a, button, img, video, audio, input, textarea, .msg-readers, .msg-quick-row';

/** A finger that moves there sets something. */
const SLIDERS = 'input, video[controls]';
const TEXT = '.msg-text';
/** What the arrow keys walk through. */
const STOPS = '.msg, button.message-list-archive';

interface Point {
  x: number;
  y: number;
}

interface GestureContext {
  chat: ChatFacts;
  messageOf(row: HTMLElement): ChatMessage | undefined;
  goToStart(): void;
  goToEnd(): void;
}

/** What the list of messages does with mouse, finger and keys. One set of handlers serves all rows. */
export function useRowGestures(context: GestureContext) {
  const latest = useRef(context);
  const [gestures] = useState(() => createRowGestures(() => latest.current));
  useLayoutEffect(() => {
    latest.current = context;
    gestures.keepFocus();
  });
  useEffect(() => gestures.stop, [gestures]);
  return gestures.handlers;
}

function createRowGestures(context: () => GestureContext) {
  let lastClick = { id: '', at: 0 };
  let isByMouse = true;
  const longPress = createLongPress();
  let hasOpenedMenu = false;
  let swipeStart: Point | null = null;
  let focused: { list: HTMLElement; row: HTMLElement } | null = null;

  function hitOf(target: EventTarget): { message: ChatMessage; isOnBubble: boolean } | null {
    if (!(target instanceof Element)) return null;
    const row = target.closest<HTMLElement>('.msg');
    const message = row && context().messageOf(row);
    return message ? { message, isOnBubble: target.closest('.msg-bubble') !== null } : null;
  }

  function openMenu(message: ChatMessage, { x, y }: Point): void {
    useListState.setState({ messageMenu: { x, y, message }, openPart: null });
  }

  function tapBubble({ id }: ChatMessage, timeMs: number): void {
    // Who clicks twice with a mouse means a word, or an answer.
    const isSecond = !isByMouse && lastClick.id === id && timeMs - lastClick.at < DOUBLE_TAP_MS;
    lastClick = isSecond ? { id: '', at: 0 } : { id, at: timeMs };
    if (isSecond) {
      useListState.setState({ openPart: null });
      hapticLight();
      void reactTo(context().chat.jid, id, DEFAULT_REACTION);
      return;
    }
    useListState.getState().togglePart(id, 'reactions');
  }

  function endTouch(): void {
    longPress.end();
    swipeStart = null;
  }

  // Rows take the focus only from here: a click on one must leave it in the composer.
  function focusRow(list: HTMLElement, row: HTMLElement | undefined): void {
    if (!row) return;
    row.tabIndex = -1;
    row.focus();
    focused = { list, row };
  }

  return {
    stop: longPress.end,

    /** A row that is no longer drawn must not take the focus, and with it the keys, along. */
    keepFocus(): void {
      if (!focused || focused.row.isConnected) return;
      if (document.activeElement === document.body) focused.list.focus({ preventScroll: true });
      focused = null;
    },

    handlers: {
      onContextMenu(event: MouseEvent) {
        const hit = hitOf(event.target);
        if (!hit) return;
        event.preventDefault();
        // The finger that rests on a message has opened the menu already.
        if (!hasOpenedMenu) openMenu(hit.message, pointOf(event));
      },

      onMouseDown(event: MouseEvent) {
        const isDouble = event.detail > 1;
        if (isDouble) useListState.setState({ openPart: null });
        // What marks no text leaves the focus in the composer.
        const marksNothing =
          event.button === 2 ||
          isOn(event.target, 'button') ||
          (isDouble && !isOn(event.target, TEXT));
        if (marksNothing) event.preventDefault();
      },

      /** Comes before links and buttons: they rest while messages are chosen. */
      onClickCapture(event: MouseEvent) {
        const hit = hitOf(event.target);
        const { selection, toggleSelected } = useListState.getState();
        if (!hasOpenedMenu && !(selection && hit)) return;
        event.preventDefault();
        event.stopPropagation();
        if (!hasOpenedMenu && hit) toggleSelected(hit.message.id);
        hasOpenedMenu = false;
      },

      onClick(event: MouseEvent) {
        const { nativeEvent } = event;
        isByMouse = !(nativeEvent instanceof PointerEvent) || nativeEvent.pointerType !== 'touch';
        if (!document.getSelection()?.isCollapsed || isOn(event.target, OWN_USE)) return;
        const hit = hitOf(event.target);
        const isSecond = isByMouse && event.detail > 1;
        if (hit?.isOnBubble && !hit.message.retracted && !isSecond)
          tapBubble(hit.message, event.timeStamp);
        returnToComposer();
      },

      /** Answers, except on a text, where it marks a word. */
      onDoubleClick(event: MouseEvent) {
        const hit = hitOf(event.target);
        const isOnBody = isOn(event.target, '.msg-body') && !isOn(event.target, TEXT);
        if (!isByMouse || !hit || !isOnBody || hit.message.retracted) return;
        if (isOn(event.target, OWN_USE)) return;
        if (!useListState.getState().selection) useReply.getState().setReply(hit.message);
      },

      onTouchStart(event: TouchEvent) {
        longPress.end();
        hasOpenedMenu = false;
        const hit = hitOf(event.target);
        const touch = event.touches.item(0);
        if (!hit || !touch || isOn(event.target, SLIDERS)) return;
        const start = pointOf(touch);
        swipeStart = hit.message.retracted ? null : start;
        longPress.start(start, () => {
          hasOpenedMenu = true;
          document.getSelection()?.removeAllRanges();
          openMenu(hit.message, start);
        });
      },

      onTouchMove(event: TouchEvent) {
        const touch = event.touches.item(0);
        if (!touch) return;
        const { x, y } = pointOf(touch);
        longPress.move({ x, y });
        if (!swipeStart || hasOpenedMenu) return;
        const [dx, dy] = [x - swipeStart.x, y - swipeStart.y];
        const hit = hitOf(event.target);
        if (!hit || dx <= SWIPE_PX || dx <= SWIPE_SLOPE * Math.abs(dy)) return;
        swipeStart = null;
        hapticLight();
        useReply.getState().setReply(hit.message);
      },

      onTouchEnd(event: TouchEvent) {
        // The menu has opened under the finger, and lifting it must not choose anything there.
        if (hasOpenedMenu && event.cancelable) event.preventDefault();
        endTouch();
      },

      /** The browser scrolls from here on, or a call has come in between. */
      onTouchCancel: endTouch,

      /** The list is one stop of the Tab key; arrows walk through its messages from there. */
      onKeyDown(event: KeyboardEvent<HTMLElement>) {
        const { target, currentTarget: list, key } = event;
        if (!(target instanceof HTMLElement)) return;
        const row = target.matches(STOPS) ? target : null;
        if (!row && target !== list) return;
        if (key === 'ArrowUp' || key === 'ArrowDown') {
          event.preventDefault();
          focusRow(list, nextRow(list, row, key === 'ArrowDown'));
        } else if (key === 'Home' || key === 'End') {
          // The browser would stop where the list ended before the rows on the way were drawn.
          event.preventDefault();
          if (key === 'Home') context().goToStart();
          else context().goToEnd();
        } else if (key === 'Escape') {
          requestComposerFocus();
        } else if (row?.matches('.msg') && (key === 'Enter' || key === ' ')) {
          event.preventDefault();
          const message = context().messageOf(row);
          const { selection, toggleSelected } = useListState.getState();
          const { left, top } = (row.querySelector('.msg-bubble') ?? row).getBoundingClientRect();
          if (message && selection) toggleSelected(message.id);
          else if (message) openMenu(message, { x: left + KEY_MENU_PX, y: top + KEY_MENU_PX });
        }
      },
    },
  };
}

/** Above or below a row; without one, the last that is in view. */
function nextRow(list: HTMLElement, row: HTMLElement | null, isDown: boolean) {
  const rows = [...list.querySelectorAll<HTMLElement>(STOPS)];
  if (row) return rows[rows.indexOf(row) + (isDown ? 1 : -1)];
  const { bottom } = list.getBoundingClientRect();
  return rows.findLast((other) => other.getBoundingClientRect().top < bottom);
}

function isOn(target: EventTarget, selector: string): boolean {
  return target instanceof Element && target.closest(selector) !== null;
}
