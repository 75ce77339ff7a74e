/** Electron names screens in English, whatever the user reads. */
export function screenName(name: string): string {
  if (/^entire screen$/i.test(name)) return 'Весь экран';
  return name.replace(/^screen (?=\d+$)/i, 'Экран ');
}
