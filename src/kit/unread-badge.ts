/** An unread count as a small badge shows it. */
export function badgeText(unread: number): string {
  return unread > 99 ? '99+' : String(unread);
}

/** The name of what leads to unread messages. */
export function unreadLabel(title: string, unread: number): string {
  return unread > 0 ? `${title}, непрочитанных: ${unread}` : title;
}
