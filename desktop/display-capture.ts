/*
 * Serves painted SVG pictures wherever a capture of the display is asked for. Host code lists the
 * sources through `getSources`. A page's request arrives over `ipcMain` and goes to the handler
 * that was set on the session, and the source whose id that handler picks goes back as a picture
 * URL. The two halves share `decide`: while no handler is set, a request gets null.
 */
import type { DesktopCapturer, IpcMainInvokeEvent, NativeImage, Session } from 'electron';
import { ipcMain } from './ipc';
import { DISPLAY_REQUEST, type DisplayPicture, type DisplayRequest } from './page/messages';
import { screen } from './screen';
import { nativeImage } from './system';

type Decide = Parameters<Session['setDisplayMediaRequestHandler']>[0];

/**
 * Chromium captures what it was started for and takes no orders from outside. So these screens and
 * windows are painted, and each picture names its source.
 */
const SOURCES = [
  { id: 'screen:0:0', name: 'Экран 1', color: '#1d4ed8', display: 0 },
  { id: 'screen:1:0', name: 'Экран 2', color: '#b91c1c', display: 1 },
  { id: 'window:1001:0', name: 'Фотографии', color: '#15803d', icon: '#f4c430' },
  { id: 'window:1002:0', name: 'Бюджет семьи – Таблицы', color: '#7e22ce', icon: '#22c55e' },
  { id: 'window:1003:0', name: 'Как починить кран', color: '#a16207', icon: '#38bdf8' },
];

let decide: Decide = null;

export const desktopCapturer: DesktopCapturer = {
  async getSources({ types, thumbnailSize = { width: 150, height: 150 }, fetchWindowIcons }) {
    // An id begins with its type, so 'screen' matches 'screen:0:0'. Windows name no display; their
    // index of -1 finds none, and `display_id` stays empty.
    return SOURCES.filter(({ id }) => types.some((type) => id.startsWith(type))).map(
      ({ id, name, color, icon, display = -1 }) => ({
        id,
        name,
        display_id: String(screen.getAllDisplays()[display]?.id ?? ''),
        thumbnail: thumbnailSize.width ? image(paint(name, color)) : nativeImage.createEmpty(),
        appIcon: (fetchWindowIcons && icon ? image(paint('', icon)) : null) as NativeImage,
      }),
    );
  },
};

export const defaultSession: Pick<Session, 'setDisplayMediaRequestHandler'> = {
  setDisplayMediaRequestHandler(handler) {
    decide = handler;
  },
};

/** What a page asks for instead of a capture: the picture of the source that it gets, or null. */
async function answerPage(event: IpcMainInvokeEvent, wanted: DisplayRequest) {
  const { senderFrame: frame } = event;
  return new Promise<DisplayPicture | null>((resolve) => {
    if (!decide) resolve(null);
    else {
      // The handler may call back later. The page's promise stays open until it does.
      decide({ ...wanted, frame, securityOrigin: '' }, (streams) => {
        const { video, audio } = streams ?? {};
        // An answer without video, or with an id that isn't in `SOURCES`, finds nothing and ends
        // as null.
        const source = SOURCES.find(({ id }) => video && 'id' in video && id === video.id);
        const url = source && paint(source.name, source.color);
        resolve(url ? { url, hasSound: audio === 'loopback' } : null);
      });
    }
  });
}
ipcMain.handle(DISPLAY_REQUEST, answerPage);

function paint(name: string, color: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="1280" height="720">
<rect width="1280" height="720" fill="${color}"/>
<text x="640" y="380" fill="#fff" font-family="sans-serif" font-size="84" text-anchor="middle">${name}</text>
</svg>`;
  // Base64 keeps the "#" of the colours from starting a URL fragment, and carries the Cyrillic
  // names as UTF-8.
  return `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;
}

function image(url: string): NativeImage {
  // Just these two methods exist behind the cast. Code that needs another one has to add it here.
  return { isEmpty: () => false, toDataURL: () => url } as NativeImage;
}
