import type { ScreenShareChoice } from '../../calls/ui/screen/screen-mode';
import type { BareJid } from '../../common/jid';
import { showToast } from '../../kit/toast';
import { holdDeviceNick } from '../../messaging/rooms/device-nick';
import { ownNick } from '../../messaging/rooms/own-presence';
import { Failure } from '../../platform/failure';
import { appLog } from '../../platform/log';
import { createPlatform } from '../../platform/services';
import { OneWaySessions } from '../one-way/sessions';
import { ScreenShare } from './share';
import { useScreens } from './state';
import { ScreenWatch } from './watch';

const CABIN_SCREEN_NS = 'urn:orvanta:cabin-screen:0';

const SHOWN = 'Экран включён. Кто в каюте, может нажать «Смотреть»';
const REFUSALS: Partial<Record<string, string>> = {
  'permission-denied': 'Экран не выбран',
  unsupported: 'Показать экран с этого устройства нельзя',
};

/** What is shown in the open cabin: the user's screen, and the one that they watch. */
export class Screens {
  private own: ScreenShare | null = null;
  /** Whatever the user has chosen to show; aborted when they stop it, also on its way. */
  private wish = new AbortController();
  private watched: ScreenWatch | null = null;
  /** Those who watch have to reach this very device, and so has whoever shows something. */
  private named: Promise<string> | null = null;
  private readonly sessions = new OneWaySessions({
    ...{ name: 'screen', xmlns: CABIN_SCREEN_NS, prefix: 'rs' },
    answer: ({ room, attrs }) => {
      const isMeant = room === this.room && attrs.sharer?.trim() === ownNick(room);
      return (isMeant && this.own?.terms()) || null;
    },
    onChange: () => {
      this.own?.fit();
      this.update();
    },
  });

  constructor(
    private readonly room: BareJid,
    private readonly life: AbortSignal,
  ) {
    life.addEventListener('abort', () => {
      this.stopSharing();
      this.stopWatch();
    });
  }

  readonly handleIq = this.sessions.handleIq;
  readonly noteTrust = this.sessions.noteTrust;

  /** Shows a screen or a window to the cabin. Whoever watches another one sees this in its place. */
  async share(choice: ScreenShareChoice): Promise<void> {
    const { signal } = this.wish;
    const capture = await captureScreen(choice);
    try {
      await this.nameDevice();
      if (this.life.aborted) throw new Failure('cabin_first');
    } catch (error) {
      capture.stop();
      throw error;
    }
    // The window may have been closed meanwhile, or the user has thought better of it.
    const [picture] = capture.stream.getVideoTracks();
    if (signal.aborted || picture?.readyState !== 'live') {
      capture.stop();
      return;
    }
    if (!this.own) showToast(SHOWN);
    this.own ??= new ScreenShare({
      room: this.room,
      viewers: () => this.sessions.answered,
      onEnd: () => this.stopSharing(),
    });
    this.own.show(capture, choice);
    this.update();
  }

  stopSharing(): void {
    const { own } = this;
    this.wish.abort();
    this.wish = new AbortController();
    this.own = null;
    own?.stop();
    this.update();
  }

  /** Asks a device in the cabin for the screen that it shows. */
  async watch(nick: string): Promise<void> {
    const { room } = this;
    this.stopWatch();
    const watched = new ScreenWatch(room, nick, () => {
      if (this.watched === watched) this.stopWatch();
    });
    this.watched = watched;
    await this.nameDevice().catch((error) => {
      watched.stop();
      throw error;
    });
    const terms = watched.terms();
    if (terms.life.aborted) return;
    watched.listen(this.sessions.offer(room, nick, terms, { sharer: nick }));
  }

  stopWatch(): void {
    this.watched?.stop();
    this.watched = null;
  }

  private nameDevice(): Promise<string> {
    this.named ??= holdDeviceNick(this.room, this.life).catch((error) => {
      this.named = null;
      throw error;
    });
    return this.named;
  }

  private update(): void {
    useScreens.setState({
      isSharing: this.own !== null,
      viewers: this.sessions.answered.map(({ nick }) => nick),
    });
  }
}

async function captureScreen({ resolution: _, ...choice }: ScreenShareChoice) {
  const captured = await createPlatform().media.screen(choice);
  if (captured.ok) return captured.value;
  appLog.warn('call', '[screen] not captured', captured);
  throw new Failure('explained', REFUSALS[captured.reason] ?? 'Показ этого окна не разрешён');
}
