/** What people can choose from for a name. */
export const NICK_COLOR_PALETTE = [
  '#f4d99c',
  '#d6ad60',
  '#a9d3ff',
  '#72baff',
  '#3fce75',
  '#ff9d94',
  '#d3a6ff',
  '#7fe3d8',
  '#ffb87f',
  '#f0eee7',
] as const;

/** The colour of a name for which nobody chose one, the same on every device. */
export function nickColorFromName(name: string): string {
  let hash = 0;
  for (const character of name.toLowerCase()) {
    hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0;
  }
  return `hsl(${hash % 360} 62% 70%)`;
}

/** "#" and six small digits, or null for what is no such colour. */
export function normalizeNickColor(text: string): string | null {
  const [, digits] = /^#?([0-9a-f]{6})$/i.exec(text.trim()) ?? [];
  return digits ? `#${digits.toLowerCase()}` : null;
}
