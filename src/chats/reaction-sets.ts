import { bareJid } from '../common/jid';

type Reactions = Record<string, string[]>;

/** The emojis that one person gave a message. */
export function reactionsOf(reactions: Reactions | undefined, reactor: string): string[] {
  const jid = bareJid(reactor);
  return Object.entries(reactions ?? {}).flatMap(([emoji, jids]) =>
    jids.includes(jid) ? emoji : [],
  );
}

/** The reactions with this person's whole set replaced; the same record when it is the same set. */
export function withReactions(
  reactions: Reactions | undefined,
  reactor: string,
  emojis: readonly string[],
): Reactions | undefined {
  const jid = bareJid(reactor);
  const wanted = new Set(emojis.filter(Boolean));
  const present = reactionsOf(reactions, jid);
  if (present.length === wanted.size && present.every((emoji) => wanted.has(emoji))) {
    return reactions;
  }
  const next = new Map<string, string[]>();
  for (const [emoji, jids] of Object.entries(reactions ?? {})) {
    const others = jids.filter((other) => other !== jid);
    const kept = wanted.has(emoji) ? [...others, jid] : others;
    if (kept.length > 0) next.set(emoji, kept);
  }
  for (const emoji of wanted) if (!next.has(emoji)) next.set(emoji, [jid]);
  return Object.fromEntries(next);
}
