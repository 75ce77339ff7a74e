import { getBridge } from '../../bridge/bridge';
import type { LinkScreen } from '../../common/bridge';
import { showToast } from '../../kit/toast';
import type { MediaEngine, SenderLimits } from '../../media/peer/engine';
import { createPlatform } from '../../platform/services';
import { type DeskQuality, type DeskState, useDeskState } from '../state';
import { type InputMessage, inputEventOf } from './input';
import { type DeskMessage, MOST_MONITORS, monitorName } from './messages';

const LIMITS: Record<DeskQuality, Omit<SenderLimits, 'priority'>> = {
  auto: { scaleResolutionDownBy: 1, degradationPreference: 'balanced' },
  sharp: {
    maxBitrate: 8_000_000,
    scaleResolutionDownBy: 1,
    degradationPreference: 'maintain-resolution',
  },
  fast: {
    maxBitrate: 1_500_000,
    scaleResolutionDownBy: 1.5,
    degradationPreference: 'maintain-framerate',
  },
};

const UNKNOWN_EDGES = 'Края монитора не совпали, управление не включаю';
const CONTROL_NOTES: Record<DeskState['control'], string> = {
  off: 'Управление выключено.',
  waiting: 'Управление сейчас включится.',
  on: 'Управление включено. Окно входа Windows и запрос администратора не нажимаются.',
};

interface OwnScreenOptions {
  life: AbortSignal;
  engine: MediaEngine;
  send(message: DeskMessage): boolean;
}

/** This computer as the other side sees it, and, while its user lets them, moves it. */
export class OwnScreen {
  private screens: LinkScreen[] = [];
  private picture: MediaStreamTrack | null = null;
  private bounds: LinkScreen['bounds'] = null;
  /** A new one with each change, so that a late answer finds out that it is late. */
  private wish = { isControlled: false };
  private isConnected = true;
  /** The monitor that the other side has asked for, until it is shown. */
  private asked = '';

  constructor(private readonly options: OwnScreenOptions) {
    options.life.addEventListener('abort', () => {
      this.picture?.stop();
      void getBridge().linkArm?.(false);
    });
  }

  /** The channel is there. `isUnattended`: somebody has come by PIN, and nobody needs to sit here. */
  async begin(isUnattended: boolean): Promise<void> {
    useDeskState.setState({
      note: 'Выберите монитор. Пока не выберете, собеседник экран не видит.',
    });
    await this.list();
    if (!isUnattended || this.options.life.aborted) return;
    const [first] = this.screens;
    const refusal = first
      ? ((await this.share(first.id)) ?? (await this.setControl(true)))
      : 'Монитор не нашёлся. Управление не включено.';
    if (refusal) this.update({ note: refusal });
  }

  /** Shows this monitor from now on. Null, or why not. */
  async share(id: string): Promise<string | null> {
    const { life, engine, send } = this.options;
    const { screen } = createPlatform().media;
    const captured = await screen({ sourceId: id, contentHint: 'detail' });
    const [track] = captured.ok ? captured.value.stream.getVideoTracks() : [];
    if (life.aborted) {
      track?.stop();
      return null;
    }
    if (!track) return 'Монитор не открылся';
    // Until the other side sees the new one, nothing moves on it.
    this.bounds = null;
    const before = this.picture;
    this.picture = track;
    track.addEventListener('ended', () => this.noteEnd(track));
    await Promise.all([
      this.list(),
      // It fails when the session ends meanwhile.
      engine.replaceVideo(track).catch(() => false),
      getBridge().linkUseScreen?.(id) ?? false,
    ]);
    before?.stop();
    if (this.picture !== track) return null;
    this.bounds = this.screens.find((one) => one.id === id)?.bounds ?? null;
    const { control } = useDeskState.getState();
    this.update({
      watching: id,
      picture: track,
      ...(control === 'off' && {
        note: 'Показываем монитор. Управление выключено, пока не нажмёте кнопку.',
      }),
    });
    send({ t: 'watching', id });
    if (this.bounds || control === 'off') return null;
    await this.arm(false);
    return UNKNOWN_EDGES;
  }

  /** Lets the other side move pointer and keys, or ends that. Null, or why not. */
  async setControl(isControlled: boolean): Promise<string | null> {
    if (isControlled) {
      if (!this.picture) return 'Сначала выберите монитор';
      if (!this.bounds) return UNKNOWN_EDGES;
      if (!getBridge().linkArm) return 'Это окно мышь не двигает';
    }
    return this.arm(isControlled);
  }

  /** Without a way to let go of a key nobody holds one. Whoever may come back goes on where they were. */
  followPath(isThere: boolean): void {
    this.isConnected = isThere;
    if (this.wish.isControlled) void this.arm(true);
  }

  private async arm(isControlled: boolean): Promise<string | null> {
    const wish = { isControlled };
    this.wish = wish;
    const canBegin = isControlled && this.isConnected;
    this.tell(isControlled ? 'waiting' : 'off');
    const isArmed = await getBridge()
      .linkArm?.(canBegin)
      .catch(() => false);
    if (this.wish !== wish || this.options.life.aborted || !canBegin) return null;
    wish.isControlled = isArmed === true;
    this.tell(isArmed ? 'on' : 'off');
    return isArmed ? null : 'Управление не включилось';
  }

  take(message: InputMessage | Extract<DeskMessage, { t: 'watch' | 'quality' }>): void {
    if (message.t === 'quality') {
      this.update({ quality: message.q });
      void this.options.engine.tuneSenders();
    } else if (message.t === 'watch') {
      const { watching, control } = useDeskState.getState();
      const isOther = message.id !== (this.asked || watching);
      const wanted = this.screens.find(({ id }) => id === message.id);
      // Somebody here has to show the first one.
      if (!this.picture || !isOther || !wanted) return;
      if (control === 'off') this.askFor(wanted);
      else void this.follow(wanted.id);
    } else if (this.bounds && useDeskState.getState().control === 'on') {
      const event = inputEventOf(message, this.bounds);
      if (event) void getBridge().linkInput?.(event);
    }
  }

  /** Whoever may only look sees what somebody here has chosen: the other monitor may be private. */
  private askFor({ id, name }: LinkScreen): void {
    const { life } = this.options;
    showToast(`Link: просят показать «${monitorName(name)}». Нажмите сюда, чтобы показать.`, {
      topic: 'link-monitor',
      onPress: () => {
        if (!life.aborted) void this.follow(id);
      },
    });
  }

  /** One change after the other: of what is asked for meanwhile only the last counts. */
  private async follow(id: string): Promise<void> {
    const isBusy = this.asked !== '';
    this.asked = id;
    if (isBusy) return;
    let shown = '';
    while (shown !== this.asked) {
      shown = this.asked;
      await this.share(shown).catch(() => {});
    }
    this.asked = '';
  }

  private tell(control: DeskState['control']): void {
    const { control: before } = useDeskState.getState();
    this.update({ control, note: CONTROL_NOTES[control] });
    if (control === 'on' || before === 'on') this.options.send({ t: 'arm', on: control === 'on' });
  }

  private async list(): Promise<void> {
    const answer: unknown = await getBridge()
      .linkScreens?.()
      .catch(() => []);
    this.screens = Array.isArray(answer) ? answer.slice(0, MOST_MONITORS) : [];
    const monitors = this.screens.map(({ id, name }) => ({ id, name: monitorName(name) }));
    this.update({ monitors });
    if (monitors.length > 0) this.options.send({ t: 'mons', items: monitors });
  }

  /** The monitor has been taken away. */
  private noteEnd(track: MediaStreamTrack): void {
    if (this.picture !== track || this.options.life.aborted) return;
    this.picture = null;
    this.bounds = null;
    void this.options.engine.replaceVideo(null);
    void this.arm(false);
    this.update({ watching: '', picture: null, note: 'Монитора больше нет. Выберите другой.' });
    void this.list();
  }

  private update(change: Partial<DeskState>): void {
    if (!this.options.life.aborted) useDeskState.setState(change);
  }
}

/** What each track may take of the line. */
export function deskLimits({ kind }: MediaStreamTrack): SenderLimits {
  if (kind === 'audio') return { priority: 'high' };
  return { priority: 'low', ...LIMITS[useDeskState.getState().quality] };
}
