/** An unread count as a small badge shows it. */
export function badgeText(unread: number): string {
  return unread > 99 ? '99+' : String(unread);
}

/** The name of everything that leads to the chats. */
export function chatsLabel(unread: number): string {
  return unread > 0 ? `Чаты, непрочитанных: ${unread}` : 'Чаты';
}
