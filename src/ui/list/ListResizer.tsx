import type { KeyboardEvent, PointerEvent } from 'react';
import { useRef } from 'react';
import { CHAT_LIST_DEFAULT_WIDTH, shownListWidth, useNavigation } from '../parts/navigation';
import './ListResizer.css';

const CHAT_LIST_MIN_WIDTH = 128;
const CHAT_LIST_MAX_WIDTH = 460;
/** What stands beside a name in its row. */
const BESIDE_NAME_PX = 140;
const KEY_STEP_PX = 20;

/** The edge by which the list is made wider or narrower. */
export function ListResizer() {
  const width = useNavigation(shownListWidth);
  const drag = useRef<{ x: number; width: number; least: number } | null>(null);
  const { setListWidth } = useNavigation.getState();

  function start(event: PointerEvent<HTMLElement>) {
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, width, least: leastWidth(event.currentTarget) };
  }

  function move(event: PointerEvent) {
    if (!drag.current) return;
    const wanted = drag.current.width + event.clientX - drag.current.x;
    setListWidth(clamp(wanted, drag.current.least));
  }

  function moveByKey(event: KeyboardEvent<HTMLElement>) {
    const step = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[event.key];
    if (step) setListWidth(clamp(width + step, leastWidth(event.currentTarget)));
  }

  return (
    <hr
      className="list-resizer"
      title="Ширина списка"
      aria-label="Ширина списка"
      aria-orientation="vertical"
      aria-valuemin={CHAT_LIST_MIN_WIDTH}
      aria-valuemax={CHAT_LIST_MAX_WIDTH}
      aria-valuenow={width}
      tabIndex={0}
      onKeyDown={moveByKey}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={() => {
        drag.current = null;
      }}
      onPointerCancel={() => {
        drag.current = null;
      }}
    />
  );
}

/** Names stay whole, except for those that the usual width cuts too. */
function leastWidth(resizer: HTMLElement): number {
  const names = resizer.parentElement?.querySelectorAll('.chat-row-name') ?? [];
  const longest = Math.max(0, ...[...names].map((name) => name.scrollWidth));
  const needed = Math.min(CHAT_LIST_DEFAULT_WIDTH, longest + BESIDE_NAME_PX);
  return Math.max(CHAT_LIST_MIN_WIDTH, needed);
}

function clamp(width: number, least: number): number {
  return Math.max(least, Math.min(CHAT_LIST_MAX_WIDTH, width));
}
