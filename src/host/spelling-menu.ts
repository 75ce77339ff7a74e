import { type BrowserWindow, type ContextMenuParams, Menu } from 'electron';

const MOST_SUGGESTIONS = 6;
const LANGUAGES = ['ru', 'en-US'];

export function setUpSpelling(window: BrowserWindow, log: (text: string) => void): void {
  const { session } = window.webContents;
  try {
    session.setSpellCheckerLanguages(LANGUAGES);
    session.setSpellCheckerEnabled(true);
  } catch (error) {
    log(`словарь не включился: ${error}`);
  }
  window.webContents.on('context-menu', (_event, params) => {
    if (params.misspelledWord) spellingMenu(window, params).popup({ window });
  });
}

function spellingMenu(window: BrowserWindow, params: ContextMenuParams): Menu {
  const { misspelledWord, dictionarySuggestions } = params;
  const suggestions = dictionarySuggestions.slice(0, MOST_SUGGESTIONS).map((word) => ({
    label: word,
    click: () => window.webContents.replaceMisspelling(word),
  }));
  return Menu.buildFromTemplate([
    ...(suggestions.length > 0 ? suggestions : [{ label: 'Замен не найдено', enabled: false }]),
    { type: 'separator' },
    {
      label: 'Добавить в словарь',
      click: () => window.webContents.session.addWordToSpellCheckerDictionary(misspelledWord),
    },
  ]);
}
