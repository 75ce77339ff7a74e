import type { WebContentsConsoleMessageEventParams } from 'electron';
import type { DevTools } from './devtools';

type ConsoleLine = Omit<WebContentsConsoleMessageEventParams, 'frame'>;
type Level = ConsoleLine['level'];

/** Reports what the page and the browser write to the page's console. */
export function watchConsole(tools: DevTools, report: (line: ConsoleLine) => void): void {
  tools.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const [place] = stackTrace?.callFrames ?? [];
    report({
      level: levelOf(type),
      message: args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' '),
      lineNumber: (place?.lineNumber ?? 0) + 1,
      sourceId: place?.url ?? '',
    });
    // Until it is told, Chromium keeps every object that it has named here.
    if (args.some(({ objectId }) => objectId)) {
      tools.send('Runtime.releaseObjectGroup', { objectGroup: 'console' }).catch(() => {});
    }
  });
  tools.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
    const { text, exception, lineNumber, url = '' } = exceptionDetails;
    const message = [text, exception?.description ?? exception?.value].filter(Boolean).join(' ');
    report({ level: 'error', message, lineNumber: lineNumber + 1, sourceId: url });
  });
  tools.on('Log.entryAdded', ({ entry }) => {
    const { level, text, lineNumber = 0, url = '' } = entry;
    report({ level: levelOf(level), message: text, lineNumber, sourceId: url });
  });
}

function levelOf(type: string): Level {
  if (type === 'warning' || type === 'error') return type;
  if (type === 'assert') return 'error';
  return type === 'debug' || type === 'verbose' ? 'debug' : 'info';
}
