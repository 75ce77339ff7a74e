import {
  type KeyboardEventHandler,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useRef,
  useState,
} from 'react';

const SHEET_CLOSE_DRAG_PX = 72;

interface MenuSheetProps {
  menuRef: RefObject<HTMLDivElement | null>;
  children: ReactNode;
  onKeyDown: KeyboardEventHandler;
  onClose: () => void;
}

/** The menu on a touch phone: rises from the bottom and is dragged down to close. */
export function MenuSheet({ menuRef, children, onKeyDown, onClose }: MenuSheetProps) {
  const [offset, setOffset] = useState(0);
  const dragStart = useRef<number | null>(null);
  const isPressed = useRef(false);

  function startDrag(event: PointerEvent) {
    dragStart.current = event.clientY;
    event.currentTarget.setPointerCapture(event.pointerId);
  }

  function drag(event: PointerEvent) {
    if (dragStart.current !== null) setOffset(Math.max(0, event.clientY - dragStart.current));
  }

  function endDrag(event: PointerEvent) {
    if (dragStart.current === null) return;
    // The last move may not have been drawn yet, so the state is no measure of the distance.
    const distance = event.clientY - dragStart.current;
    cancelDrag();
    if (distance > SHEET_CLOSE_DRAG_PX) onClose();
  }

  function cancelDrag() {
    dragStart.current = null;
    setOffset(0);
  }

  return (
    <>
      {/* The tap that opened the sheet ends on the backdrop, so only a tap that began there counts. */}
      <button
        type="button"
        tabIndex={-1}
        className="menu-sheet-backdrop"
        aria-label="Закрыть"
        onPointerDown={() => {
          isPressed.current = true;
        }}
        onClick={() => {
          if (isPressed.current) onClose();
          isPressed.current = false;
        }}
      />
      <div
        ref={menuRef}
        className="menu-sheet"
        role="menu"
        tabIndex={-1}
        style={offset ? { transform: `translateY(${offset}px)`, transition: 'none' } : undefined}
        onKeyDown={onKeyDown}
      >
        <div
          className="menu-sheet-handle"
          onPointerDown={startDrag}
          onPointerMove={drag}
          onPointerUp={endDrag}
          onPointerCancel={cancelDrag}
        />
        <div className="menu-sheet-items">{children}</div>
      </div>
    </>
  );
}
