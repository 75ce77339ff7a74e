import type { CallAudioService, RouteReport } from '../../bridge/phone-plugins';
import { isRecord } from '../../common/record';
import { appLog } from '../../platform/log';
import { type Headset, type NativeRoute, nextRecentHeadset } from './routes';
import { type CallAudio, showRoute } from './state';

const ROUTES: readonly unknown[] = ['bt', 'wired', 'earpiece', 'speaker'] satisfies NativeRoute[];

/** A phone itself sends a call's sound where it belongs, and tells where that is. */
export function createAndroidAudio(service: CallAudioService): CallAudio {
  let available: NativeRoute[] = [];
  let recent: Headset | null = null;
  let route: NativeRoute = 'earpiece';
  let isListening = false;

  function take(answer: unknown): void {
    const report = parseNativeRouteState(answer);
    if (!report) return;
    appLog.info('call', 'android route', report);
    const now = report.available.length > 0 ? report.available : available;
    recent = nextRecentHeadset(available, now, recent);
    available = now;
    route = report.current;
    showRoute(route, { available, choice: report.user, recent });
  }

  async function ask(what: string, answer: Promise<unknown>): Promise<void> {
    try {
      take(await answer);
    } catch (error) {
      appLog.warn('call', `${what} failed`, error);
    }
  }

  return {
    async start(mix) {
      available = [];
      recent = null;
      if (!isListening) {
        isListening = true;
        service.addListener('route', take).catch((error) => {
          isListening = false;
          appLog.warn('call', 'route listener failed', error);
        });
      }
      await ask('call audio start', service.start({ speaker: false, mix }));
    },
    stop: () => ask('call audio stop', service.stop()),
    tap: () => ask('speaker toggle', service.setSpeaker({ on: route !== 'speaker' })),
    setMix: (mix) => ask('mix focus', service.setMix({ mix })),
    async play() {},
  };
}

function parseNativeRouteState(value: unknown): RouteReport | null {
  if (!isRecord(value) || !isRoute(value.current)) return null;
  const available = Array.isArray(value.available) ? value.available.filter(isRoute) : [];
  return { current: value.current, available, user: isRoute(value.user) ? value.user : null };
}

function isRoute(value: unknown): value is NativeRoute {
  return ROUTES.includes(value);
}
