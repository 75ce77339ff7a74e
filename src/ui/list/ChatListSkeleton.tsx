import './ChatListSkeleton.css';

/** Stands where chats will be while the first of them are on their way. */
export function ChatListSkeleton({ count = 5 }: { count?: number }) {
  return (
    <div className="chat-list-skeleton" role="status" aria-label="Загружаем чаты">
      {Array.from({ length: count }, (_, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: placeholders are their places
        <div key={index} className="chat-list-skeleton-row">
          <i />
          <b style={{ width: `${46 + ((17 * index) % 30)}%` }} />
          <b style={{ width: `${62 + ((11 * index) % 28)}%` }} />
        </div>
      ))}
    </div>
  );
}
