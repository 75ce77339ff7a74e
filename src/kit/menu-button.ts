import { type MouseEvent, useRef, useState } from 'react';

interface Point {
  x: number;
  y: number;
}

/** A button that opens a menu, and closes it when it is pressed again. */
export function useMenuButton(placeMenu: (button: DOMRect) => Point) {
  const [menu, setMenu] = useState<Point | null>(null);
  // The press closes an open menu, and the click that follows must not open it again.
  const wasOpen = useRef(false);
  return {
    /** Where the menu stands while it is open. */
    menu,
    closeMenu: () => setMenu(null),
    buttonEvents: {
      onPointerDown() {
        wasOpen.current = menu !== null;
      },
      onClick({ currentTarget }: MouseEvent) {
        setMenu(wasOpen.current ? null : placeMenu(currentTarget.getBoundingClientRect()));
        wasOpen.current = false;
      },
    },
  };
}
