import type { DesktopCapturer, NativeImage, Streams } from 'electron';
import type { DisplaySource } from '../common/bridge';
import { isRecord } from '../common/record';
import { screenName } from './screen-name';
import type { PageHandlers } from './serve-bridge';

/** Nobody takes longer from the choice to the capture. */
const DISPLAY_CHOICE_MAX_AGE_MS = 30_000;
const DISPLAY_SOURCE_ID_RE = /^(screen|window):[\w:.-]{1,190}$/;
const THUMBNAIL_SIZE = { width: 480, height: 270 };

interface Choice {
  sourceId: string;
  audio: boolean;
  at: number;
}

interface DisplayCaptureOptions {
  getSources: DesktopCapturer['getSources'];
  /** Only Windows hands out what the computer plays. */
  hasComputerSound: boolean;
  log: (text: string) => void;
}

/** Lets a page capture the one screen or window that its user has chosen, and that once. */
export function createDisplayCapture({ getSources, hasComputerSound, log }: DisplayCaptureOptions) {
  const choices = new WeakMap<AbortSignal, Choice>();

  return {
    handlers: {
      async listDisplaySources() {
        const sources = await getSources({
          types: ['screen', 'window'],
          thumbnailSize: THUMBNAIL_SIZE,
          fetchWindowIcons: true,
        });
        return sources.map(({ id, name, thumbnail, appIcon }): DisplaySource => {
          const kind = id.startsWith('screen:') ? 'screen' : 'window';
          return {
            id,
            name: kind === 'screen' ? screenName(name) : name,
            kind,
            thumbnail: pictureUrl(thumbnail) ?? '',
            appIcon: pictureUrl(appIcon),
          };
        });
      },

      prepareDisplayCapture(page, wanted) {
        const choice = parseDisplayChoice(wanted);
        if (choice) choices.set(page, choice);
        return choice !== null;
      },
    } satisfies PageHandlers<'listDisplaySources' | 'prepareDisplayCapture'>,

    /** What the page gets when it asks for a capture; null refuses it. */
    async decideDisplayCapture(
      page: AbortSignal | null,
      wantsAudio: boolean,
    ): Promise<Streams | null> {
      const choice = page && choices.get(page);
      if (!choice) {
        log('display: отказ, нет выбора в окне');
        return null;
      }
      // Before anything is waited for, so that a second request doesn't find it.
      choices.delete(page);
      const ageMs = Date.now() - choice.at;
      if (ageMs < 0 || ageMs > DISPLAY_CHOICE_MAX_AGE_MS) {
        log('display: отказ stale');
        return null;
      }
      const sources = await getSources({
        types: ['screen', 'window'],
        thumbnailSize: { width: 0, height: 0 },
      });
      const video = sources.find(({ id }) => id === choice.sourceId);
      if (!video) {
        log('display: отказ gone');
        return null;
      }
      const hasAudio = choice.audio && wantsAudio && hasComputerSound;
      return { video, ...(hasAudio && { audio: 'loopback' }) };
    },
  };
}

function parseDisplayChoice(wanted: unknown): Choice | null {
  const { sourceId, audio } = isRecord(wanted) ? wanted : {};
  if (typeof sourceId !== 'string' || !DISPLAY_SOURCE_ID_RE.test(sourceId)) return null;
  return { sourceId, audio: audio === true, at: Date.now() };
}

/** A minimised window has no picture, and most screens have no icon. */
function pictureUrl(image: NativeImage | null): string | null {
  return image && !image.isEmpty() ? image.toDataURL() : null;
}
