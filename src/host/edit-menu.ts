/*
 * Builds a context menu afresh for every right click in a window, from what Electron reports about
 * the clicked spot. Spelling entries come first and clipboard entries follow; either part may be
 * empty, and when both are, no menu opens.
 */
import {
  type BrowserWindow,
  type ContextMenuParams,
  Menu,
  type MenuItemConstructorOptions,
} from 'electron';

const MOST_SUGGESTIONS = 6;
const LANGUAGES = ['ru', 'en-US'];

/** What the right button offers where the page has no menu of its own. */
export function setUpEditMenu(window: BrowserWindow, log: (text: string) => void): void {
  const { session } = window.webContents;
  // A failure here costs only the spelling help: it is logged, and the menu handler below is still
  // registered.
  try {
    session.setSpellCheckerLanguages(LANGUAGES);
    session.setSpellCheckerEnabled(true);
  } catch (error) {
    log(`словарь не включился: ${error}`);
  }
  window.webContents.on('context-menu', (_event, params) => {
    const items = [...spellingItems(window, params), ...clipboardItems(params)];
    if (items.length > 0) Menu.buildFromTemplate(items).popup({ window });
  });
}

function spellingItems(
  { webContents }: BrowserWindow,
  { misspelledWord, dictionarySuggestions }: ContextMenuParams,
): MenuItemConstructorOptions[] {
  if (!misspelledWord) return [];
  const suggestions = dictionarySuggestions.slice(0, MOST_SUGGESTIONS).map((word) => ({
    label: word,
    click: () => webContents.replaceMisspelling(word),
  }));
  // The list ends with a separator because the clipboard entries are appended right behind it.
  return [
    ...(suggestions.length > 0 ? suggestions : [{ label: 'Замен не найдено', enabled: false }]),
    { type: 'separator' },
    {
      label: 'Добавить в словарь',
      click: () => webContents.session.addWordToSpellCheckerDictionary(misspelledWord),
    },
    { type: 'separator' },
  ];
}

function clipboardItems({
  isEditable,
  selectionText,
  editFlags,
}: ContextMenuParams): MenuItemConstructorOptions[] {
  const copy = { label: 'Копировать', role: 'copy', enabled: editFlags.canCopy } as const;
  // Text that can't be edited offers copying alone, and a selection of nothing but blanks counts
  // as none.
  if (!isEditable) return selectionText.trim() ? [copy] : [];
  return [
    { label: 'Вырезать', role: 'cut', enabled: editFlags.canCut },
    copy,
    { label: 'Вставить', role: 'paste', enabled: editFlags.canPaste },
  ];
}
