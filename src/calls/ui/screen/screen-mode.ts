/** What matters when a screen is shown: a film, a game, or what is written there. */
export type ScreenShareMode = 'cinema' | 'motion' | 'detail' | 'custom';
export type ScreenResolution = '720p' | '1080p' | 'source';
export type ScreenFrameRate = (typeof SCREEN_FRAME_RATES)[number];

/** What the user has set in the picker. */
export interface ScreenSettings {
  mode: ScreenShareMode;
  hd: boolean;
  soundWanted: boolean;
  customResolution: ScreenResolution;
  customFrameRate: ScreenFrameRate;
}

export interface ScreenShareChoice {
  /** Without one the system asks. */
  sourceId?: string;
  resolution: ScreenResolution;
  frameRate: number;
  /** What the encoder keeps when the line is bad. */
  contentHint: 'motion' | 'detail';
  /** With what the computer plays. */
  audio: boolean;
}

export const SCREEN_FRAME_RATES = [5, 15, 30, 60] as const;

export const SCREEN_MODES = [
  { id: 'cinema', name: 'Кино', description: '1080p, 30 к/с, со звуком компьютера' },
  { id: 'motion', name: 'Плавно', description: 'Игры и видео: 720p или 1080p, 30 к/с' },
  {
    id: 'detail',
    name: 'Чёткий текст',
    description: 'Документы, код, уроки: исходное разрешение, 5 к/с',
  },
  { id: 'custom', name: 'Свои', description: 'Разрешение и частота вручную' },
] as const;

export const FIRST_SCREEN_SETTINGS: ScreenSettings = {
  mode: 'motion',
  hd: false,
  soundWanted: false,
  customResolution: '720p',
  customFrameRate: 30,
};

/** A film comes with everything; whoever leaves it leaves its sound, too. */
export function withMode(settings: ScreenSettings, mode: ScreenShareMode): ScreenSettings {
  if (mode === 'cinema') return { ...settings, mode, hd: true, soundWanted: true };
  const soundWanted = settings.mode !== 'cinema' && settings.soundWanted;
  return { ...settings, mode, soundWanted };
}

export function withHd(settings: ScreenSettings, hd: boolean): ScreenSettings {
  return { ...(settings.mode === 'cinema' ? withMode(settings, 'motion') : settings), hd };
}

export function withSound(settings: ScreenSettings, soundWanted: boolean): ScreenSettings {
  return settings.mode === 'cinema' && !soundWanted
    ? withMode(settings, 'motion')
    : { ...settings, soundWanted };
}

export function screenChoice(settings: ScreenSettings): ScreenShareChoice {
  const { mode, hd, soundWanted: audio, customResolution, customFrameRate } = settings;
  switch (mode) {
    case 'cinema':
      return { resolution: '1080p', frameRate: 30, contentHint: 'motion', audio: true };
    case 'motion':
      return { resolution: hd ? '1080p' : '720p', frameRate: 30, contentHint: 'motion', audio };
    case 'detail':
      return { resolution: hd ? 'source' : '720p', frameRate: 5, contentHint: 'detail', audio };
    case 'custom':
      return {
        resolution: customResolution,
        frameRate: customFrameRate,
        contentHint: customFrameRate <= 15 ? 'detail' : 'motion',
        audio,
      };
  }
}

/** One line about what the others will see. */
export function describeMode(settings: ScreenSettings): string {
  const { resolution, frameRate } = screenChoice(settings);
  const size = resolution === 'source' ? 'исходное' : resolution;
  const parts = [modeName(settings.mode), size, `${frameRate} к/с`];
  return [...parts, ...(settings.mode === 'cinema' ? ['со звуком компьютера'] : [])].join(' · ');
}

export function modeName(mode: ScreenShareMode): string {
  return SCREEN_MODES.find(({ id }) => id === mode)?.name ?? '';
}
