/*
 * Draws a menu through a portal into the body, either as a popup held inside the window or within
 * `MenuSheet`. Both forms share the same items, the same key handling and `menuRef`, through which
 * keys, outside presses and focus find the menu. Choosing by click or by key goes through
 * `choose`. The menu doesn't hide itself: it calls `onClose`, and the caller has to stop rendering
 * it.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { Icon, type IconName } from '../visuals/icons';
import { MenuSheet } from './MenuSheet';
import { findFocusable, isTextField, moveForKey, nextEnabledIndex } from './menu-keys';
import { useBorrowedFocus, useClosingPress, useEscape } from './overlay';
import './ContextMenu.css';

/**
 * Sizes in pixels from which the popup's height is reckoned before it is drawn. They have to agree
 * with the style sheet, or the menu is cut short or placed wrongly.
 */
const WIDTH = 260;
const MARGIN = 8;
const ITEM_HEIGHT = 36;
const PADDING = 16;
const HEADER_HEIGHT = 52;
const SEPARATOR_HEIGHT = 9;
const MAX_HEIGHT_SHARE = 0.62;

export interface MenuItem {
  id: string;
  /** A text, or a `MenuLabel` when the icon belongs to the text. */
  label: ReactNode;
  icon?: IconName;
  /** Destructive: shown last, behind a separator. */
  danger?: boolean;
  disabled?: boolean;
  onClick: () => void;
}

interface ContextMenuProps {
  /** Where the menu was asked for, in window pixels. */
  x: number;
  y: number;
  items: readonly MenuItem[];
  /** Shown above the items, for instance a row of reactions. */
  header?: ReactNode;
  onClose: () => void;
}

/** The one menu of the client: a popup at a point, on touch phones a sheet from the bottom. */
export function ContextMenu({ x, y, items, header, onClose }: ContextMenuProps) {
  // Decided once, when the menu appears; a later change of layout doesn't turn an open popup into
  // a sheet.
  const [isSheet] = useState(isTouchPhone);
  const menuRef = useRef<HTMLDivElement>(null);
  const safe = items.filter((item) => !item.danger);
  const danger = items.filter((item) => item.danger);
  // Must be the order in which the items are drawn, since `handleKey` finds an item by its
  // button's position.
  const ordered = [...safe, ...danger];
  const hasSeparator = safe.length > 0 && danger.length > 0;

  useEscape(onClose);
  useClosingPress(menuRef, onClose);
  useBorrowedFocus(menuRef, isSheet ? null : focusFirstItem);

  function choose(item: MenuItem | undefined) {
    if (!item || item.disabled) return;
    // The item acts before the menu closes, so `onClose` has to respect whatever state the item
    // has just set.
    item.onClick();
    onClose();
  }

  function handleKey(event: KeyboardEvent) {
    const menu = menuRef.current;
    const focused = document.activeElement;
    if (!menu || !focused) return;
    const buttons = [...menu.querySelectorAll<HTMLElement>('[role=menuitem]')];
    const position = buttons.indexOf(focused as HTMLElement);
    if (position >= 0 && (event.key === 'Enter' || event.key === ' ')) {
      // Otherwise the browser's own click on the focused button could choose the item a second
      // time.
      event.preventDefault();
      choose(ordered[position]);
      return;
    }

    const inHeader = findFocusable(menu.querySelector('.context-menu-header'));
    // In a field such as a slider the arrows belong to the field, so `moveForKey` is told about
    // it.
    const isInField = inHeader.some((element) => element === focused) && isTextField(focused);
    const move = moveForKey(event.key, event.shiftKey, inHeader.length > 0, isInField);
    if (!move) return;
    event.preventDefault();
    if (move === 'close') {
      onClose();
      return;
    }
    const stops = [...inHeader, ...buttons];
    // Runs parallel to `stops`, index by index. One header control and three items with the middle
    // one disabled give true, true, false, true. Header controls count as enabled.
    const enabled = [...inHeader.map(() => true), ...ordered.map((item) => !item.disabled)];
    stops[nextEnabledIndex(enabled, stops.indexOf(focused as HTMLElement), move)]?.focus();
  }

  const renderItem = (item: MenuItem) => (
    <button
      key={item.id}
      type="button"
      role="menuitem"
      tabIndex={-1}
      className={item.danger ? 'context-menu-item danger' : 'context-menu-item'}
      disabled={item.disabled}
      onClick={() => choose(item)}
    >
      {item.icon && <Icon name={item.icon} size={isSheet ? 20 : 16} />}
      <span className="context-menu-label">{item.label}</span>
    </button>
  );
  const content = (
    <>
      {header && <div className="context-menu-header">{header}</div>}
      {safe.map(renderItem)}
      {hasSeparator && <hr className="context-menu-separator" />}
      {danger.map(renderItem)}
    </>
  );

  if (isSheet) {
    return createPortal(
      <MenuSheet menuRef={menuRef} onKeyDown={handleKey} onClose={onClose}>
        {content}
      </MenuSheet>,
      document.body,
    );
  }

  // Four items, one of them destructive, take 4 × 36 + 16 + 9 = 169 px. In a window 800 px high,
  // 496 px is the most, and a longer list scrolls.
  const height = Math.min(
    items.length * ITEM_HEIGHT +
      PADDING +
      (header ? HEADER_HEIGHT : 0) +
      (hasSeparator ? SEPARATOR_HEIGHT : 0),
    window.innerHeight * MAX_HEIGHT_SHARE,
  );
  // In a window 1000 px wide, a click at 990 gives 1000 − 260 − 8 = 732, so the right edge lies at
  // 992. The outer `max` wins in a window that is too narrow, keeping the left edge visible.
  const left = Math.max(MARGIN, Math.min(x, window.innerWidth - WIDTH - MARGIN));
  const top = Math.max(MARGIN, Math.min(y, window.innerHeight - height - MARGIN));
  return createPortal(
    <div
      ref={menuRef}
      className="context-menu"
      role="menu"
      tabIndex={-1}
      style={{ left, top, width: WIDTH, maxHeight: height }}
      onKeyDown={handleKey}
    >
      {content}
    </div>,
    document.body,
  );
}

/** An item's label whose icon stands inside the text. */
export function MenuLabel({ icon, children }: { icon: IconName; children: ReactNode }) {
  return (
    <span className="menu-label">
      <Icon name={icon} size={16} />
      {children}
    </span>
  );
}

/** A phone layout under a finger; a phone-sized window with a mouse keeps the popup. */
export function isTouchPhone(): boolean {
  const isPhoneLayout = document.documentElement.dataset.mobile === '1';
  return isPhoneLayout && matchMedia('(pointer: coarse)').matches;
}

/**
 * Skips disabled items, and does nothing when no item is enabled. `preventScroll` keeps the page
 * behind from jumping.
 */
function focusFirstItem(menu: HTMLElement) {
  const first = menu.querySelector<HTMLElement>('[role=menuitem]:enabled');
  first?.focus({ preventScroll: true });
}
