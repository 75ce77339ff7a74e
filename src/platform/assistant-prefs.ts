/*
 * Defines the choices for the assistant's voice and humor, and turns a value of unknown shape into
 * complete preferences. The types are derived from the two lists, so a new entry there is at once
 * accepted by both the compiler and the check.
 */
import { isRecord } from '../common/record';
import { readPercent } from './setting-values';

export const ASSISTANT_VOICES = [
  { id: 'soft', name: 'Мягкий' },
  { id: 'crystal', name: 'Звонкий' },
  { id: 'cosmic', name: 'Сонный' },
  { id: 'curious', name: 'Любопытный' },
  { id: 'bubble', name: 'Пузырёк' },
] as const;

export const ASSISTANT_HUMORS = ['none', 'soft', 'playful', 'dark'] as const;

/** How the help assistant speaks. */
export interface AssistantPrefs {
  enabled: boolean;
  /** 0 to 100. */
  volume: number;
  voice: (typeof ASSISTANT_VOICES)[number]['id'];
  humor: (typeof ASSISTANT_HUMORS)[number];
}

export const ASSISTANT_DEFAULTS: Readonly<AssistantPrefs> = {
  enabled: true,
  volume: 25,
  voice: 'soft',
  humor: 'soft',
};

/**
 * Each field falls back by itself: an unknown voice becomes 'soft' while a valid humor beside it
 * is kept. Keys outside the four are dropped.
 */
export function normalizeAssistantPrefs(value: unknown): AssistantPrefs {
  if (!isRecord(value)) return { ...ASSISTANT_DEFAULTS };
  const { enabled, voice, humor } = value;
  return {
    enabled: typeof enabled === 'boolean' ? enabled : ASSISTANT_DEFAULTS.enabled,
    volume: readPercent(value.volume) ?? ASSISTANT_DEFAULTS.volume,
    voice: ASSISTANT_VOICES.find(({ id }) => id === voice)?.id ?? ASSISTANT_DEFAULTS.voice,
    humor: ASSISTANT_HUMORS.find((name) => name === humor) ?? ASSISTANT_DEFAULTS.humor,
  };
}
