import { appLog } from '../../platform/log';
import { type CallOutputs, detectOutputs } from './outputs';
import { chooseCallRoute, type Headset, type NativeRoute, nextRecentHeadset } from './routes';
import { type CallAudio, type CallSink, showRoute } from './state';

const SYSTEM_OUTPUT = 'default';

/** A computer and a browser play each sound of a call on a device that the page names. */
export function createPageAudio(sinks: ReadonlySet<CallSink>): CallAudio {
  let outputs: CallOutputs = { available: ['speaker'], ids: {}, chosen: null };
  let choice: NativeRoute | null = null;
  let recent: Headset | null = null;
  let route: NativeRoute = 'speaker';
  let isActive = false;

  async function detect(): Promise<void> {
    const { available } = outputs;
    outputs = await detectOutputs();
    recent = nextRecentHeadset(available, outputs.available, recent);
  }

  function follow(): void {
    const { available } = outputs;
    route = chooseCallRoute({ available, choice, recent });
    for (const sink of sinks) void play(sink);
    showRoute(route, { available, choice, recent });
  }

  async function play(sink: CallSink): Promise<void> {
    if (!isActive || !('setSinkId' in sink)) return;
    const id = outputs.ids[route] ?? SYSTEM_OUTPUT;
    await sink.setSinkId(id).catch(async (error) => {
      appLog.warn('call', 'setSinkId failed', error);
      if (id !== SYSTEM_OUTPUT) await sink.setSinkId(SYSTEM_OUTPUT).catch(() => {});
    });
  }

  navigator.mediaDevices?.addEventListener('devicechange', () => {
    if (isActive) void detect().then(follow);
  });

  return {
    async start() {
      if (isActive) return;
      isActive = true;
      recent = null;
      outputs = await detectOutputs();
      // The device of the settings holds until the user taps.
      choice = outputs.chosen;
      follow();
    },
    async stop() {
      isActive = false;
    },
    async tap() {
      await detect();
      choice = route === 'speaker' ? null : 'speaker';
      follow();
    },
    play,
  };
}
